// Counts the pages that were opened. What one of them waits for isn't tried again once it is left.
export let visits = 0;
export const countVisit = () => void ++visits;

// In milliseconds.
const pauses = [250, 500, 1000, 2000, 3000];

// What fetch() throws when the connection breaks off.
const isBrokenOff = async (error: unknown) => error instanceof TypeError;

// A browser breaks off all requests when its network changes, and a server that starts again answers nobody for a moment. So
// this does the work again for some seconds. It must be work that changes nothing.
export async function retry<Result>(work: () => Promise<Result>, mayPass = isBrokenOff): Promise<Result> {
  const visit = visits;
  for (const pause of pauses) {
    try {
      return await work();
    } catch (error) {
      if (!(await mayPass(error))) throw error;
      await new Promise((resolve) => setTimeout(resolve, pause));
      if (visit !== visits) throw error;
    }
  }
  return work();
}
