#pragma once

#include <csignal>
#include <cstdio>
#include <stdexcept>
#include <string>

#include "ai/models/providers.h"
#include "config/settings.h"
#include "http/client/client.h"

namespace ai {

// The scripted peer of tests/support/models, which takes the place of all providers.
class TestModels {
public:
    TestModels() : process_(::popen("exec node tests/support/models/serve.mjs", "r")) {
        char line[100] = "";
        if (!process_ || !std::fgets(line, sizeof line, process_)) throw std::runtime_error("the peer doesn't start");
        origin_ = line;
        origin_.pop_back();
    }
    ~TestModels() {
        Control({.method = "DELETE"});
        ::pclose(process_);
    }
    TestModels(const TestModels&) = delete;

    void Redirect(config::CmdFlag& flag) const {
        for (const Provider& provider : Providers()) flag.modelApiUrls[provider.key] = origin_ + "/" + provider.key;
    }
    std::string Picture() const { return origin_ + "/picture"; }
    // What it answers next: peer.mjs explains the members.
    void Reply(const json::Value& reply) { Control({.method = "POST", .body = json::Text(json::Array{reply})}); }
    // What it was asked since the last call.
    json::Array Questions() { return json::Parse(Control({})).get_array(); }

private:
    std::string Control(http::Outgoing request) {
        request.url = origin_ + "/control";
        return client_.Send(request).body;
    }

    std::FILE* const process_;
    std::string origin_;
    http::Client client_;
};

}  // namespace ai
