import { ElMessage } from "element-plus";
import { isRefusal } from "../api/call";
import { explain } from "../api/explain";

// For a click that has no form around it: says why it failed, in words.
export async function attempt(work: () => Promise<unknown>): Promise<boolean> {
  try {
    await work();
    return true;
  } catch (error) {
    // The end of the session is announced on the way to the sign-in page.
    if (isRefusal(error, "loginVerificationError")) return false;
    ElMessage.error({ message: explain(error), duration: 6000, showClose: true });
    return false;
  }
}
