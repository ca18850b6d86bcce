/*
 * Reads the feed named by the node's single setting and returns what the reader makes of it; the
 * constructor checks the setting, and Run turns errors into the node's failure.
 */
#include "nodes/nodes.h"
#include "triggers/feeds/feed_reader.h"

namespace nodes {
namespace {

// Reads one feed, whatever its format.
class ReadRssFeed final : public engine::BaseApp {
public:
    ReadRssFeed(const engine::NodeSetup& setup, http::Client& client)
        : BaseApp(setup), reader_(client, StopToken()), feed_(Settings().Trimmed("feed")) {
        // Exactly one setting is allowed, so an extra one is refused too.
        if (Settings().Count() != 1)
            base::ThrowInvalid("invalid parameters, rss feed is required", base::Because("incomplete"));
        // Fewer than four bytes after trimming can't be an address; this covers the empty setting.
        if (feed_.size() < 4) Refuse("invalid feed value", base::Because("empty").At("feed"));
    }

    engine::Outcome Run() override {
        try {
            return Done(reader_.Read(feed_));
        } catch (const base::Error& error) {
            // Only the message gets the prefix; the reason quotes the bare words.
            return Fail("parse feed error:" + std::string(error.what()),
                        base::ReasonOf(error, base::Because("other").Quoting(error.what())).At("feed"));
        }
    }

private:
    const triggers::FeedReader reader_;
    const std::string feed_;
};

}  // namespace

void AddReadRssFeed(engine::Factory& factory, const Services& services) {
    factory.Add<ReadRssFeed>("read-rss-feed", services.client);
}

}  // namespace nodes
