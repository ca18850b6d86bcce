/*
 * Reads a Kafka topic through librdkafka and hands its messages to a Listener in batches. TopicOf
 * puts settings and credential together, and a Consumer made from them lives for one call of Check
 * or Listen. Listen makes sure that the topic exists, subscribes, and then alternates between
 * Read, StartRuns and Commit until it is stopped. Failures arrive in two ways: as return codes,
 * which Fail throws, and through the client's error callback, which leaves them in Trouble until
 * Exists or Read looks there.
 */
#include "triggers/listeners/kafka_topics.h"

#include <fmt/format.h>
#include <librdkafka/rdkafka.h>

#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "accounts/credentials/credentials.h"
#include "base/error.h"
#include "base/log/log.h"
#include "base/reason.h"
#include "base/sleep.h"
#include "base/text/values.h"
#include "engine/node.h"
#include "triggers/listeners/listener.h"

namespace triggers {
namespace {

using namespace std::chrono_literals;

const std::string kCredential = "kafka-auth";
// Exists takes its timeout as a number of tries of up to one second each.
constexpr auto kTimeout = 10s;
constexpr auto kTimeoutOfCheck = 3s;  // somebody waits for it
constexpr auto kPollTime = 200ms;     // also how long a stop may go unnoticed
constexpr std::size_t kMaxBatch = 256;

struct Kafka {
    std::string brokers;
    std::string topic;
    std::string groupId;
    std::string username;
    std::string password;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(Kafka, (), (brokers, topic, groupId, username, password))

struct Topic {
    Kafka server;
    std::string name;
    std::string group;
};

// The client library's own account of why it can't work: a wrong password, no broker that answers.
struct Trouble {
    std::mutex mutex;
    std::string text;
    bool isRefusal = false;

    // Other codes are passed over. A refused login stays noted even if "all brokers down" follows,
    // which would hide the cause.
    void Note(int code, const char* reason) {
        if (code != RD_KAFKA_RESP_ERR__AUTHENTICATION && code != RD_KAFKA_RESP_ERR__ALL_BROKERS_DOWN) return;
        const std::lock_guard lock(mutex);
        if (isRefusal) return;
        text = reason;
        isRefusal = code == RD_KAFKA_RESP_ERR__AUTHENTICATION;
    }
    // Throws it, if there is any.
    void Check() {
        const std::lock_guard lock(mutex);
        // Nothing empties the text, so trouble once noted is thrown by each further Check, until a
        // new Consumer takes over.
        if (!text.empty())
            base::ThrowInternal("kafka: " + text, base::OnPages("error.source_refused").With("cause", text));
    }
};

template <auto kFree>
struct Free {
    template <class T>
    void operator()(T* object) const {
        kFree(object);
    }
};
template <class T, auto kFree>
using Owned = std::unique_ptr<T, Free<kFree>>;

[[noreturn]] void Fail(rd_kafka_resp_err_t code) {
    const char* const cause = rd_kafka_err2str(code);
    base::ThrowInternal(fmt::format("kafka: {}", cause), base::OnPages("error.source_refused").With("cause", cause));
}

// To leave the group for these would make it start all over again.
bool IsRebalance(rd_kafka_resp_err_t code) {
    return code == RD_KAFKA_RESP_ERR_REBALANCE_IN_PROGRESS || code == RD_KAFKA_RESP_ERR_ILLEGAL_GENERATION ||
           code == RD_KAFKA_RESP_ERR_UNKNOWN_MEMBER_ID;
}

class Consumer {
public:
    explicit Consumer(const Topic& topic) : topic_(topic) {
        // Belongs to this constructor until rd_kafka_new succeeds and takes it over. The
        // destructor doesn't run when a constructor throws, so the failing paths destroy it by
        // hand.
        rd_kafka_conf_t* const settings = rd_kafka_conf_new();
        const auto set = [&](const char* key, const std::string& value) {
            char reason[512];
            if (rd_kafka_conf_set(settings, key, value.c_str(), reason, sizeof reason) == RD_KAFKA_CONF_OK) return;
            rd_kafka_conf_destroy(settings);
            base::ThrowInvalid(fmt::format("kafka: {}", reason),
                               base::OnPages("error.source_refused").With("cause", reason));
        };
        set("bootstrap.servers", topic.server.brokers);
        set("group.id", topic.group);
        set("enable.auto.commit", "false");
        set("auto.offset.reset", "earliest");
        // What is read ahead, for all partitions together.
        set("queued.max.messages.kbytes", "8192");
        // After a kill the group waits for so long before somebody else, or the next process, gets the partitions.
        set("session.timeout.ms", "6000");  // brokers allow no less, unless told to
        // While the database is away nothing is read for long; heartbeats tell all the same that this process lives.
        set("max.poll.interval.ms", "86400000");
        if (!base::Trim(topic.server.username).empty()) {
            set("security.protocol", "sasl_plaintext");
            set("sasl.mechanisms", "PLAIN");
            set("sasl.username", topic.server.username);
            set("sasl.password", topic.server.password);
        }
        rd_kafka_conf_set_opaque(settings, &trouble_);
        rd_kafka_conf_set_error_cb(settings, [](rd_kafka_t*, int code, const char* reason, void* trouble) {
            static_cast<Trouble*>(trouble)->Note(code, reason);
        });
        rd_kafka_conf_set_log_cb(settings, [](const rd_kafka_t*, int, const char*, const char* text) {
            base::log::Debug("[kafka] {}", text);
        });
        char reason[512];
        client_.reset(rd_kafka_new(RD_KAFKA_CONSUMER, settings, reason, sizeof reason));
        if (!client_) {
            rd_kafka_conf_destroy(settings);
            base::ThrowInvalid(fmt::format("kafka: {}", reason),
                               base::OnPages("error.source_refused").With("cause", reason));
        }
        // Sends the client's own events to the consumer's queue, so that rd_kafka_consumer_poll
        // runs the error callback as well; nothing here calls rd_kafka_poll, and trouble_ would
        // stay empty.
        rd_kafka_poll_set_consumer(client_.get());
    }

    // Leaves the group right away instead of letting the session time out. It has to come before
    // client_ is destroyed, which follows this body.
    ~Consumer() { rd_kafka_consumer_close(client_.get()); }
    // The client holds the address of trouble_, so this object can't be copied.
    Consumer(const Consumer&) = delete;

    // Whether the topic exists; throws when nobody tells.
    bool Exists(std::chrono::seconds timeout, const std::stop_token& stop = {}) {
        const Owned<rd_kafka_topic_t, rd_kafka_topic_destroy> topic(
            rd_kafka_topic_new(client_.get(), topic_.name.c_str(), nullptr));
        const rd_kafka_metadata_t* found = nullptr;
        auto code = RD_KAFKA_RESP_ERR__TIMED_OUT;
        // Short requests let a stop through in between. A timeout of 3 s allows three tries, which
        // take less time if they fail quickly. A stop leaves an error in the code, so it ends in
        // an exception, which Listener::Failed then ignores.
        for (auto left = timeout; code != RD_KAFKA_RESP_ERR_NO_ERROR && left > 0s && !stop.stop_requested(); left -= 1s)
            code = rd_kafka_metadata(client_.get(), 0, topic.get(), &found, 1000);
        if (code != RD_KAFKA_RESP_ERR_NO_ERROR) {
            Poll(0ms);  // hands over what went wrong
            trouble_.Check();
            Fail(code);
        }
        const Owned<const rd_kafka_metadata_t, rd_kafka_metadata_destroy> metadata(found);
        // A topic that doesn't exist is in the answer, too, but with an error of its own.
        return metadata->topic_cnt == 1 && metadata->topics[0].err == RD_KAFKA_RESP_ERR_NO_ERROR;
    }
    bool IsRefused() {
        const std::lock_guard lock(trouble_.mutex);
        return trouble_.isRefusal;
    }

    // Returns before there are partitions to read: the group hands them out while Read polls.
    void Subscribe() {
        const Offsets topics(rd_kafka_topic_partition_list_new(1));
        rd_kafka_topic_partition_list_add(topics.get(), topic_.name.c_str(), RD_KAFKA_PARTITION_UA);
        if (const auto code = rd_kafka_subscribe(client_.get(), topics.get())) Fail(code);
    }

    // Both vectors run in parallel; Commit relies on it when it takes a count of values for a
    // count of places.
    struct Batch {
        std::vector<std::string> values;
        std::vector<std::pair<std::int32_t, std::int64_t>> places;  // partition and offset of each
    };
    // What has arrived, after waiting for the first message.
    Batch Read() {
        Batch batch;
        while (batch.values.size() < kMaxBatch) {
            // Waits for the first message only; others join if they are already there. When
            // nothing comes within 200 ms the batch is empty, and Listen gets to look for a stop.
            const Message message = Poll(batch.values.empty() ? kPollTime : 0ms);
            if (!message) break;
            // The messages gathered so far are given up. As they aren't committed, they come again
            // with the next Consumer.
            if (message->err) Fail(message->err);
            batch.values.emplace_back(static_cast<const char*>(message->payload), message->len);
            batch.places.emplace_back(message->partition, message->offset);
        }
        // As long as messages arrive, trouble that has been noted is no reason to give up.
        if (batch.values.empty()) trouble_.Check();
        return batch;
    }
    // The first `count` messages of a batch count as read. False while the group shares out its partitions anew: then
    // they come again, here or in another process.
    bool Commit(const Batch& batch, std::size_t count) {
        std::map<std::int32_t, std::int64_t> next;
        // Kafka keeps the offset to read next, hence the + 1. Places (0, 41), (1, 7) and (0, 42)
        // give 43 for partition 0 and 8 for partition 1; with a count of 1 it is just 42 for
        // partition 0.
        for (std::size_t at = 0; at < count; ++at) next[batch.places[at].first] = batch.places[at].second + 1;
        // An empty batch counts as committed, or Listen would pause after each quiet poll.
        if (next.empty()) return true;
        const Offsets offsets(rd_kafka_topic_partition_list_new(static_cast<int>(next.size())));
        for (const auto& [partition, offset] : next)
            rd_kafka_topic_partition_list_add(offsets.get(), topic_.name.c_str(), partition)->offset = offset;
        // The 0 makes the call wait for the broker's answer, so the code tells whether the offsets
        // are stored.
        const auto code = rd_kafka_commit(client_.get(), offsets.get(), 0);
        if (code != RD_KAFKA_RESP_ERR_NO_ERROR && !IsRebalance(code)) Fail(code);
        return code == RD_KAFKA_RESP_ERR_NO_ERROR;
    }

private:
    using Message = Owned<rd_kafka_message_t, rd_kafka_message_destroy>;
    using Offsets = Owned<rd_kafka_topic_partition_list_t, rd_kafka_topic_partition_list_destroy>;

    Message Poll(std::chrono::milliseconds wait) {
        return Message(rd_kafka_consumer_poll(client_.get(), static_cast<int>(wait.count())));
    }

    const Topic topic_;
    Trouble trouble_;
    // Declared after trouble_ and therefore destroyed before it, while a callback may still write
    // there.
    Owned<rd_kafka_t, rd_kafka_destroy> client_;
};

Topic TopicOf(const Target& target, accounts::Credentials& credentials) {
    const engine::Settings settings(target.settings);
    Topic topic{.name = settings.Trimmed("topic"), .group = settings.Trimmed("group_id")};
    if (const auto problem = ProblemOfKafkaTopic(topic.name, topic.group); !problem.empty())
        base::ThrowInvalid(std::string(problem), base::OnPages("mend.incomplete"));
    topic.server = credentials.Need<Kafka>(target.project, kCredential, settings.Integer("cred"), target.node);
    return topic;
}

[[noreturn]] void RefuseTopic(const std::string& name) {
    base::ThrowInvalid(fmt::format("kafka: there is no topic \"{}\"", name),
                       base::OnPages("error.topic_missing").With("topic", name));
}

}  // namespace

std::string_view ProblemOfKafkaTopic(std::string_view topic, std::string_view group_id) {
    if (base::Trim(topic).empty()) return "topic should be set";
    return base::Trim(group_id).empty() ? "group_id should be set" : "";
}

// Brokers that can't be reached may come back, but a wrong password or topic stays wrong.
void KafkaTopics::Check(const Target& target, const std::optional<PortAddress>& /*current*/) {
    const Topic topic = TopicOf(target, credentials_);
    Consumer consumer(topic);
    // Stays true when no broker answers, so the target is accepted then.
    bool exists = true;
    try {
        exists = consumer.Exists(kTimeoutOfCheck);
    } catch (const base::Error&) {
        if (consumer.IsRefused()) throw;
    }
    // Outside the try, whose handler would swallow this error as well.
    if (!exists) RefuseTopic(topic.name);
}

// Goes by the same name and the same setting as TopicOf, so it concerns the credential that Listen
// logs in with.
std::string KafkaTopics::Credential(const Target& target) {
    return credentials_.StoredParameters(target.project, kCredential,
                                         engine::Settings(target.settings).Integer("cred"));
}

void KafkaTopics::Listen(Listener& listener) {
    const Topic topic = TopicOf(listener.For(), credentials_);
    Consumer consumer(topic);
    if (!consumer.Exists(kTimeout, listener.StopToken())) RefuseTopic(topic.name);
    consumer.Subscribe();
    listener.Ready(fmt::format("the topic {} at {}", topic.name, topic.server.brokers));
    while (!listener.StopToken().stop_requested()) {
        // Runs are stored before their messages are committed, so a crash in between repeats
        // messages but loses none. If a stop ends StartRuns after 3 of 5 messages, 3 are committed
        // and 2 come again.
        const Consumer::Batch batch = consumer.Read();
        // What else has arrived would come again, too.
        if (!consumer.Commit(batch, listener.StartRuns(batch.values))) base::Sleep(1s, listener.StopToken());
    }
}

}  // namespace triggers
