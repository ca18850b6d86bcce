#pragma once

#include <boost/describe/class.hpp>

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

namespace agents {

// What an agent is writing and no row holds yet, for pages that open meanwhile. On any thread.
class Draft {
public:
    struct Content {
        std::int64_t after = 0;  // the id of the session's latest row
        std::string thinking;
        std::string text;
    };

    void AddThinking(std::string_view piece) {
        const std::lock_guard lock(mutex_);
        content_.thinking += piece;
    }
    void AddText(std::string_view piece) {
        const std::lock_guard lock(mutex_);
        content_.text += piece;
    }
    // This row holds all of it now.
    void Store(std::int64_t row) {
        const std::lock_guard lock(mutex_);
        content_ = {.after = row};
    }
    Content Read() const {
        const std::lock_guard lock(mutex_);
        return content_;
    }

private:
    mutable std::mutex mutex_;
    Content content_;
};
BOOST_DESCRIBE_STRUCT(Draft::Content, (), (after, thinking, text))

}  // namespace agents
