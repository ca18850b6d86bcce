/*
 * Add() gathers characters up to a line end, and TakeLine() collects "data:" lines until an empty
 * line passes them on as one event. A line that begins with "{" is an event by itself. End() must
 * follow the last piece, or an unfinished event is lost.
 */
#include "ai/models/protocols/event_reader.h"

#include <utility>

namespace ai {

void EventReader::Add(std::string_view piece) {
    for (auto end = piece.find('\n'); end != piece.npos; end = piece.find('\n')) {
        line_ += piece.substr(0, end);
        piece.remove_prefix(end + 1);
        // Emptied before the call, so that an exception from take_ leaves no old line behind.
        const std::string line = std::exchange(line_, {});
        TakeLine(line);
    }
    line_ += piece;
}

void EventReader::End() {
    const std::string line = std::exchange(line_, {});
    if (!line.empty()) TakeLine(line);
    TakeData();
}

void EventReader::TakeLine(std::string_view line) {
    constexpr std::string_view kData = "data:";
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (line.empty()) return TakeData();
    if (line.starts_with('{')) return take_(line);
    if (!line.starts_with(kData)) return;  // comments, names and numbers of events
    line.remove_prefix(kData.size());
    if (line.starts_with(' ')) line.remove_prefix(1);
    if (!data_.empty()) data_ += '\n';
    data_ += line;
}

void EventReader::TakeData() {
    const std::string data = std::exchange(data_, {});
    if (!data.empty()) take_(data);
}

}  // namespace ai
