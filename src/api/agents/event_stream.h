#pragma once

#include <memory>
#include <string_view>

#include "api/frame/reply.h"
#include "base/json/json.h"

namespace api {

// An answer of server-sent events, each a JSON object with its name as "type".
class EventStream {
public:
    explicit EventStream(const Reply& reply);

    // False once the browser has gone. Blocks while it is slow.
    bool Write(std::string_view type, json::Object event = {}) const;

private:
    std::shared_ptr<http::Stream> stream_;
};

}  // namespace api
