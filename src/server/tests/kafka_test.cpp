/*
 * Checks that a workflow with a kafka-trigger node starts runs for the messages of a topic, in
 * order within a partition and with none lost over a restart. The fixture owns a broker cluster
 * inside the test process; its address goes into a stored credential, which the workflow's node
 * names. Messages then flow from Produce through the server into the execution table, where the
 * test reads them back as trigger_data. Begin has to run before the test's own Restart, because it
 * fills flag_ and stores the workflow.
 */
#include <librdkafka/rdkafka.h>
#include <librdkafka/rdkafka_mock.h>

#include <set>

#include "accounts/credentials/credentials.h"
#include "server/tests/run_test.h"
#include "server/tests/test_c11_threads.h"
#include "workflows/workflow_saver.h"

// Workflows that start with the messages of a topic, with the client library's own cluster for tests.
namespace server {
namespace {

using namespace std::chrono_literals;

constexpr int kPartitions = 2;
constexpr const char* kTopic = "orders";

class Cluster {
public:
    // The mock cluster needs a client instance to live in, which is all that host_ is for.
    // producer_ is a second client that connects through the bootstrap address, as an outside
    // program would.
    Cluster()
        : host_(rd_kafka_new(RD_KAFKA_PRODUCER, rd_kafka_conf_new(), nullptr, 0)),
          cluster_(rd_kafka_mock_cluster_new(host_, 1)) {
        rd_kafka_mock_topic_create(cluster_, kTopic, kPartitions, 1);
        rd_kafka_conf_t* const settings = rd_kafka_conf_new();
        rd_kafka_conf_set(settings, "bootstrap.servers", Brokers().c_str(), nullptr, 0);
        // On success the new client takes over settings, so nothing here frees it.
        producer_ = rd_kafka_new(RD_KAFKA_PRODUCER, settings, nullptr, 0);
    }
    // The producer goes while its brokers still exist, and the cluster goes before host_, the
    // client it was made from.
    ~Cluster() {
        rd_kafka_destroy(producer_);
        rd_kafka_mock_cluster_destroy(cluster_);
        rd_kafka_destroy(host_);
    }

    std::string Brokers() const { return rd_kafka_mock_cluster_bootstraps(cluster_); }
    // "0:1", "0:2" and so on to the first partition, "1:1" to the second.
    void Produce(int from, int to) {
        for (int number = from; number < to; ++number)
            for (int partition = 0; partition < kPartitions; ++partition) {
                const std::string text = fmt::format("{}:{}", partition, number);
                // The partition is given outright, since the test compares the order within each
                // one. The copy flag is needed because text dies at the end of this pass, while
                // the message may still wait in the producer's queue.
                ASSERT_EQ(rd_kafka_producev(producer_, RD_KAFKA_V_TOPIC(kTopic), RD_KAFKA_V_PARTITION(partition),
                                            RD_KAFKA_V_VALUE(const_cast<char*>(text.data()), text.size()),
                                            RD_KAFKA_V_MSGFLAGS(RD_KAFKA_MSG_F_COPY), RD_KAFKA_V_END),
                          RD_KAFKA_RESP_ERR_NO_ERROR);
            }
        // Producing only queues; after a successful flush the queue is empty. It waits 20 seconds
        // at most.
        ASSERT_EQ(rd_kafka_flush(producer_, 20'000), RD_KAFKA_RESP_ERR_NO_ERROR);
    }

private:
    rd_kafka_t* host_;
    rd_kafka_mock_cluster_t* cluster_;
    rd_kafka_t* producer_ = nullptr;
};

class KafkaListening : public RunTest {
protected:
    // cluster_ belongs to this class and would be destroyed before the members of the base.
    void TearDown() override { services_.reset(); }  // while the brokers are there

    void Begin() {
        flag_.credentialKey = "0123456789abcdef";
        Restart(flag_);
        // The node below brings its own topic and group_id, so the account's values for them are
        // placeholders.
        const json::Object account{{"brokers", cluster_.Brokers()},
                                   {"topic", "unused"},
                                   {"group_id", "unused"},
                                   {"username", ""},
                                   {"password", ""}};
        const std::int64_t credential =
            services_->assembly.accounts.credentials.AddCred({.name = "kafka",
                                                              .project = "p",
                                                              .user = "u",
                                                              .template_ = "kafka-auth",
                                                              .parameters = json::Text(account)});
        workflow_ =
            services_->assembly.workflows.saver
                .CreateWorkflow(
                    "en", "p", "u",
                    {.name = "orders",
                     .enabled = true,
                     .engine = "standard",
                     .apps = {Node("in", "kafka-trigger", {},
                                   {{"cred", credential}, {"topic", kTopic}, {"group_id", "g"}, {"debug_data", ""}})}})
                .id;
    }

    std::vector<std::string> Started() {
        return Database().Read([&](storage::Connection& connection) {
            return connection.List<std::string>("select trigger_data from execution where workflow_id=? order by id",
                                                workflow_);
        });
    }
    // Without the repetitions that a restart may cause.
    std::vector<std::string> Messages(int partition) {
        // Keeps the first occurrence: from "0:1", "1:1", "0:1", "0:2" partition 0 gets "0:1",
        // "0:2". The insertion copies the text, so it can be moved afterwards.
        std::vector<std::string> messages;
        std::set<std::string> known;
        for (std::string& text : Started())
            if (text.starts_with(fmt::format("{}:", partition)) && known.insert(text).second)
                messages.push_back(std::move(text));
        return messages;
    }

    Cluster cluster_;
    config::CmdFlag flag_;
    std::int64_t workflow_ = 0;
};

TEST_P(KafkaListening, EachMessageStartsARunInTheOrderOfItsPartition) {
    constexpr int kCount = 1500;
    cluster_.Produce(0, 10);  // before there was a workflow
    Begin();
    // These 20 messages are older than the workflow, so its group must begin at the start of the
    // topic.
    ASSERT_TRUE(Eventually([&] { return Started().size() >= 10 * kPartitions; }));

    cluster_.Produce(10, kCount / 2);
    // Some 1500 messages are out by now, so the restart can fall in the middle of them.
    ASSERT_TRUE(Eventually([&] { return Started().size() > 100; }));
    Restart(flag_);
    cluster_.Produce(kCount / 2, kCount);

    std::vector<std::string> expected;
    // Partitions are compared one by one, as nothing fixes the order between them.
    for (int partition = 0; partition < kPartitions; ++partition) {
        expected.clear();
        for (int number = 0; number < kCount; ++number) expected.push_back(fmt::format("{}:{}", partition, number));
        EXPECT_TRUE(Eventually([&] { return Messages(partition).size() >= kCount; }));
        EXPECT_EQ(Messages(partition), expected);
    }
}

RUN_ON_EACH_DATABASE(KafkaListening);

}  // namespace
}  // namespace server
