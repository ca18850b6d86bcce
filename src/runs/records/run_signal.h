#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "storage/record.h"

namespace runs {

// Names one pass of one node through a run, in every process and after every restart. A second pass of a loop has
// another key.
struct InstanceKey {
    std::string project;
    std::string executionUid;
    std::string nodeId;
    std::int64_t index = 0;
    std::int64_t loopIndex = 0;
};

// Something that has happened to a run outside its owner. The owner applies it and deletes it with its next save.
struct RunSignal {
    std::int64_t id = 0;
    std::string project;
    std::string uid;
    std::int64_t number = 0;  // counts the run's signals from 1; 0: still to be carried to the run's database
    std::string kind;
    std::string nodeId;  // with the two indexes, the instance that it is for
    std::int64_t index = 0;
    std::int64_t loopIndex = 0;
    std::string data;

    static constexpr std::string_view kWake = "wake";      // the instance shall look at what it waits for
    static constexpr std::string_view kAnswer = "answer";  // the same, and `data` is what it waited for
    static constexpr std::string_view kPause = "pause";
    static constexpr std::string_view kResume = "resume";
    static constexpr std::string_view kStop = "stop";    // for the reason in `data`, if there is one
    static constexpr std::string_view kAbort = "abort";  // the run ends as failed, for the reason in `data`

    // Why a run is stopped for which its caller has waited for too long. People hear of it as of a failure. One that
    // has given its answer isn't stopped for this reason.
    static constexpr std::string_view kCallerLeft = "the run was stopped: its caller had no more time to wait for it";

    static RunSignal For(const InstanceKey& instance, std::string_view kind, std::string data = {}) {
        return {.project = instance.project,
                .uid = instance.executionUid,
                .kind = std::string(kind),
                .nodeId = instance.nodeId,
                .index = instance.index,
                .loopIndex = instance.loopIndex,
                .data = std::move(data)};
    }
    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(RunSignal, (), (id, project, uid, number, kind, nodeId, index, loopIndex, data))

}  // namespace runs
