#pragma once

#include <cstdint>
#include <string_view>

namespace runs {

// Of a run and of a node instance. A run that was told to stop is "stopping" until the last of its nodes has ended.
enum class Status : std::uint8_t { Todo, Doing, Done, Error, Ignore, Cancel, Stop, Stopping, Pause, Resume };

std::string_view Text(Status status);
// Unknown texts read as Todo.
Status ToStatus(std::string_view text);

constexpr bool IsFinal(Status status) {
    return status == Status::Done || status == Status::Error || status == Status::Ignore || status == Status::Cancel ||
           status == Status::Stop;
}

}  // namespace runs
