#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <set>
#include <thread>

#include "nodes/nodes.h"
#include "runs/bundle.h"
#include "runs/kept/seen_data.h"
#include "triggers/feeds/feed_reader.h"

namespace nodes {
namespace {

constexpr std::size_t kMaxAtOnce = 8;
constexpr std::size_t kMaxShown = 1000;

// Begins a run that the clock started, with what is new in its feeds.
class RssTrigger final : public engine::BaseApp {
public:
    RssTrigger(const engine::NodeSetup& setup, http::Client& client, runs::SeenData& seen_data)
        : BaseApp(setup), reader_(client, StopToken()), seen_data_(seen_data) {
        for (const std::string_view key : {"feeds", "expr", "opml"})
            if (const json::Value* value = Settings().Find(key); !value || !value->is_string())
                Refuse(fmt::format("{} should be a text", key), base::Because("incomplete"));
    }

    engine::Outcome Run() override {
        const std::vector<std::string> sources = Sources();
        std::vector<triggers::KnownEntry> found = FindEntries(sources);
        // Entries that nobody will get must stay new.
        if (StopToken().stop_requested()) return Interrupted("the reading of the feeds was canceled");
        if (Settings().Flag("only_today")) {
            const std::string today = base::TimeText(base::Now()).substr(0, 10);
            const auto is_old = [&](const std::string& date) { return !date.empty() && date < today; };
            std::erase_if(found,
                          [&](const auto& each) { return is_old(each.entry.updated) || is_old(each.entry.published); });
        }
        if (!Execution().IsTest()) RemoveSeen(found);
        json::Array entries;
        for (const triggers::KnownEntry& each : found) entries.push_back(json::ToValue(each.entry));
        if (!found.empty() || Execution().IsTest()) return Done(std::move(entries));
        // The editor tells it. Where no feed could be read, nobody knows.
        if (unread_.size() < sources.size()) SetParameter("nothing_new", true);
        return EndBranch(std::move(entries));
    }

private:
    std::vector<std::string> Sources() {
        std::vector<std::string> sources = triggers::SplitSources(Settings().Text("feeds"));
        if (const std::string opml = Settings().Trimmed("opml"); !opml.empty()) {
            try {
                std::ranges::move(reader_.FeedsOf(opml), std::back_inserter(sources));
            } catch (const base::Error& error) {
                Report("OPML", error);
            }
        }
        std::set<std::string> known;
        std::erase_if(sources, [&](const std::string& source) { return !known.insert(source).second; });
        return sources;
    }

    // In the order of the feeds, and within each in its own.
    std::vector<triggers::KnownEntry> FindEntries(const std::vector<std::string>& sources) {
        std::vector<std::vector<triggers::KnownEntry>> found(sources.size());
        std::atomic<std::size_t> next = 0;
        const auto read = [&] {
            for (std::size_t at = next++; at < sources.size(); at = next++) {
                try {
                    found[at] = reader_.Entries(sources[at]);
                } catch (const std::exception& error) {
                    Report(sources[at], error);
                }
            }
        };
        {
            std::vector<std::jthread> threads;
            for (std::size_t at = 0; at < std::min(sources.size(), kMaxAtOnce); ++at) threads.emplace_back(read);
        }
        std::vector<triggers::KnownEntry> all;
        for (auto& entries : found) std::ranges::move(entries, std::back_inserter(all));
        return all;
    }

    // The others are read all the same; the editor shows what went wrong.
    void Report(const std::string& source, const std::exception& error) {
        Warn(fmt::format("parse feed error:{}", error.what()));
        const std::lock_guard lock(mutex_);
        unread_[source.substr(0, kMaxShown)] = error.what();
        SetParameter("unread", unread_);
    }

    void RemoveSeen(std::vector<triggers::KnownEntry>& found) {
        std::map<std::string, bool> is_new;  // by key
        std::erase_if(found, [&](const auto& each) { return !is_new.emplace(each.key, false).second; });
        for (const auto& each : found) is_new.emplace(each.otherKey, false);
        std::vector<std::string> keys;
        // What the workflow's own nodes have seen is something else.
        for (const auto& [key, unknown] : is_new) keys.push_back("feed entry " + key);
        const runs::Execution& record = Execution().Record();
        const std::vector<bool> answers = seen_data_.AddAll(record.workflowId, keys, Key(), Execution().SharedId());
        std::size_t at = 0;
        for (auto& [key, answer] : is_new) answer = answers[at++];
        std::erase_if(found, [&](const auto& each) { return !is_new.at(each.key); });
    }

    const triggers::FeedReader reader_;
    runs::SeenData& seen_data_;
    std::mutex mutex_;
    json::Object unread_;
};

}  // namespace

void AddRssTrigger(engine::Factory& factory, const Services& services) {
    factory.Add<RssTrigger>("rss-trigger", services.client, services.runs.seenData);
}

}  // namespace nodes
