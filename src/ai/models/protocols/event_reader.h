#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace ai {

// Cuts a streamed answer, whose pieces may end anywhere, into the texts of its events: server-sent events, or one JSON
// object on each line.
class EventReader {
public:
    explicit EventReader(std::function<void(std::string_view)> take) : take_(std::move(take)) {}

    void Add(std::string_view piece);
    // The answer has ended, perhaps without a last line end.
    void End();

private:
    void TakeLine(std::string_view line);
    void TakeData();

    const std::function<void(std::string_view)> take_;
    std::string line_;
    std::string data_;  // the lines of one server-sent event
};

}  // namespace ai
