#pragma once

#include <string_view>

#include "triggers/listeners/transport.h"

namespace accounts {
class Credentials;
}

namespace triggers {

// The messages of a Kafka topic, in the order of each partition. A message counts as read once its run is stored.
class KafkaTopics final : public Transport {
public:
    explicit KafkaTopics(accounts::Credentials& credentials) : credentials_(credentials) {}

    void Check(const Target& target, const std::optional<PortAddress>& current) override;
    std::string Credential(const Target& target) override;
    void Listen(Listener& listener) override;

private:
    accounts::Credentials& credentials_;
};

// Why these settings name no topic; "" when they do.
std::string_view ProblemOfKafkaTopic(std::string_view topic, std::string_view group_id);

}  // namespace triggers
