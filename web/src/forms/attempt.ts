import { ElMessage } from "element-plus";
import { isRefusal } from "../api/call";
import { explain } from "../api/explain";

// For an action outside a form: shows a message when it fails.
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
