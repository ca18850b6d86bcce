// The services to which a soak's server speaks.
import { startPeer } from "../cluster/peer.mjs";
import { playTelegram } from "../support/chat/telegram.mjs";
import { startKafka } from "../support/kafka.mjs";
import { startModels } from "../support/models/peer.mjs";
import { startService } from "../support/outside.mjs";

export const token = "4711:soak";

// `settings` are the server's. `feed` is the address of one that shows the newest of `entries`.
export async function startOutside() {
  const [peer, telegram, kafka, models] = await Promise.all([startPeer(), playTelegram(), startKafka(), startModels()]);
  telegram.addBot(token);
  const entries = [];
  const site = await startService(() => {
    const items = entries
      .slice(-100)
      .map((id) => `<item><title>${id}</title><link>https://a.example/${id}</link></item>`);
    return { text: `<rss version="2.0"><channel>${items.join("")}</channel></rss>` };
  });
  models.answer = ({ messages }) => {
    models.questions.length = 0;
    const { role, text } = messages.at(-1);
    if (role === "tool") return { text: `Done: ${text.trim()}` };
    // What somebody has said before a kill stands before the newest message.
    return { calls: [{ name: "bash", args: { command: `echo ${text.match(/chat-\d+/g).at(-1)}` } }] };
  };
  return {
    ...{ peer, telegram, kafka, models, entries, feed: site.url },
    settings: `${telegram.settings}\n${models.settings}`,
    stop: () => [peer, telegram, kafka, models, site].forEach((each) => each.stop()),
  };
}
