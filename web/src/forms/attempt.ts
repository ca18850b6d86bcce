import { ElMessage } from "element-plus";
import { explain } from "../api/explain";

// For a click that has no form around it: says why it failed, in words.
export async function attempt(work: () => Promise<unknown>): Promise<boolean> {
  try {
    await work();
    return true;
  } catch (error) {
    ElMessage.error({ message: explain(error), duration: 6000, showClose: true });
    return false;
  }
}
