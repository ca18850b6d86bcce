#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>

#include "triggers/schedules/local_time.h"

namespace triggers {

// The first due time after a moment, or none.
using DueTimes = std::function<std::optional<Moment>(Moment)>;

// Keeps track of due times. It has neither clock nor thread: the caller passes the current time.
class Agenda {
public:
    struct Due {
        std::string name;
        Moment moment;
    };

    // Replaces an entry of this name. Due times after `since` count, also those that have passed.
    void Add(const std::string& name, DueTimes times, Moment since);
    void Remove(const std::string& name) { entries_.erase(name); }

    // When something falls due next, if ever.
    std::optional<Moment> Next() const;
    // The earliest due time that has come, each once. Of an entry that is more than an hour behind, because the machine
    // slept or its clock was wrong, the first one comes and then those of the last hour. When the clock has been set
    // back by more than a minute, due times count anew from there, and some may come a second time.
    std::optional<Due> Take(Moment now);

private:
    struct Entry {
        DueTimes times;
        std::optional<Moment> next;
    };

    std::map<std::string, Entry>::const_iterator First() const;

    std::map<std::string, Entry> entries_;
    Moment latest_{};  // when somebody last looked
};

}  // namespace triggers
