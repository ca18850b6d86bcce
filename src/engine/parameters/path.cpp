#include "engine/parameters/path.h"

#include <re2/re2.h>

#include <algorithm>
#include <charconv>
#include <iterator>
#include <optional>
#include <span>
#include <vector>

#include "base/json/json_structure.h"
#include "base/text/characters.h"
#include "base/text/values.h"
#include "engine/failure.h"
#include "runs/live/document.h"

namespace engine {
namespace {

const Found kMissing{.isMissing = true};

// The parts that are still to be followed.
class Path {
public:
    explicit Path(std::string_view text) : rest_(text), ended_(text.empty()) {}

    bool Ended() const { return ended_; }
    std::string_view Next() {
        const auto dot = rest_.find('.');
        const std::string_view part = rest_.substr(0, dot);
        ended_ = dot == std::string_view::npos;
        if (!ended_) rest_.remove_prefix(dot + 1);
        return part;
    }

private:
    std::string_view rest_;
    bool ended_;
};

bool IsPattern(std::string_view part) { return part.find('*') != std::string_view::npos; }

bool IsOfWord(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c == '-' ||
           c == ' ';
}

// A star stands for any characters, or for one or more that `IsOfWord` doesn't know.
enum class Star { Any, NoWords };

bool Fits(std::string_view name, std::string_view pattern, Star covers = Star::Any) {
    std::size_t at = 0;
    std::size_t next = 0;
    // Where the latest star stands, and how far it reaches at present.
    std::size_t star = std::string_view::npos;
    std::size_t reach = 0;
    while (at < name.size()) {
        if (next < pattern.size() && pattern[next] == '*' && (covers == Star::Any || !IsOfWord(name[at]))) {
            star = next++;
            reach = covers == Star::Any ? at : ++at;
        } else if (next < pattern.size() && pattern[next] == name[at]) {
            ++next;
            ++at;
        } else if (star != std::string_view::npos && (covers == Star::Any || !IsOfWord(name[reach]))) {
            next = star + 1;
            at = ++reach;
        } else {
            return false;
        }
    }
    return next == pattern.size() || (covers == Star::Any && pattern.find_first_not_of('*', next) == pattern.npos);
}

// An expression loses the blanks at its end, and with them those of a name, such as a column's heading. Either may have
// its accents as characters of their own.
bool IsNamed(std::string_view name, std::string_view part) {
    const auto begins_with = [](std::string_view whole, std::string_view beginning) {
        return whole.starts_with(beginning) && base::Trim(whole.substr(beginning.size())).empty();
    };
    return begins_with(name, part) || (!base::IsAscii(part) && begins_with(base::Composed(name), base::Composed(part)));
}

bool FitsWithoutBlanks(std::string_view name, std::string_view pattern, Star covers) {
    return Fits(name, pattern, covers) || Fits(name.substr(0, name.find_last_not_of(" \t\r\n") + 1), pattern, covers);
}

// Whether the editor writes a name so: with a star in place of signs that an expression can't hold.
bool IsPickedAs(std::string_view name, std::string_view part) {
    std::string written;
    base::ForEachCharacter(name, [&](std::string_view character) {
        if (IsOfWord(character[0]) || base::IsLetterOrDigit(character)) written += character;
        else if (!written.ends_with('*')) written += '*';
    });
    return written.starts_with(part) && base::Trim(written.substr(part.size())).empty();
}

const json::Value* Member(const json::Object& object, std::string_view part) {
    if (const json::Value* member = object.if_contains(part)) return member;
    const auto find = [&](const auto& fits) {
        const auto found = std::ranges::find_if(object, [&](const auto& member) { return fits(member.key()); });
        return found == object.end() ? nullptr : &found->value();
    };
    if (!IsPattern(part)) return find([&](std::string_view name) { return IsNamed(name, part); });
    if (const json::Value* const member = find([&](std::string_view name) { return IsPickedAs(name, part); }))
        return member;
    // The editor once wrote a star for letters, too: "Gr*e" is "Größe" rather than "Grundfläche".
    const json::Value* const picked =
        find([&](std::string_view name) { return FitsWithoutBlanks(name, part, Star::NoWords); });
    return picked ? picked : find([&](std::string_view name) { return FitsWithoutBlanks(name, part, Star::Any); });
}

// The place of an element that a part names: "2" from the beginning, "-2" from the end.
struct Place {
    std::size_t number = 0;
    bool fromEnd = false;
};

std::optional<Place> ReadPlace(std::string_view part) {
    Place place{.fromEnd = part.starts_with('-')};
    if (place.fromEnd) part.remove_prefix(1);
    const auto read = std::from_chars(part.data(), part.data() + part.size(), place.number);
    if (read.ec != std::errc() || read.ptr != part.data() + part.size()) return std::nullopt;
    return place;
}

// Counting from the end stops at the first element.
const json::Value* Element(const json::Array& list, std::string_view part) {
    const auto place = ReadPlace(part);
    if (!place) return nullptr;
    const std::size_t at = place->fromEnd ? list.size() - std::min(place->number, list.size()) : place->number;
    return at < list.size() ? &list[at] : nullptr;
}

Found Follow(const json::Value& from, Path path) {
    const json::Value* value = &from;
    while (value && !path.Ended()) {
        const std::string_view part = path.Next();
        if (value->is_object()) {
            value = Member(value->get_object(), part);
        } else if (value->is_array()) {
            const json::Array& list = value->get_array();
            if (part == "#" && path.Ended()) return {std::to_string(list.size())};
            value = Element(list, part);
        } else {
            value = nullptr;
        }
    }
    if (!value) return kMissing;
    return {value->is_null() ? std::nullopt : std::optional(TextOf(*value))};
}

// Puts the server's offset behind the local times at a place of a node's output.
void AddOffsets(json::Value& value, Path place) {
    if (place.Ended()) {
        const base::Time time = value.is_string() ? base::TimeFromText(value.get_string()) : base::Time();
        if (time != base::Time()) value = base::Rfc3339(time);
        return;
    }
    const std::string_view part = place.Next();
    if (json::Array* const list = value.if_array())
        for (json::Value& element : *list) AddOffsets(element, place);
    if (json::Object* const object = value.if_object())
        for (auto& member : *object)
            if (Fits(member.key(), part)) AddOffsets(member.value(), place);
}

// The JSON that a model has written, which it often puts into a block of Markdown code. Null if it has written anything
// else.
json::Value JsonIn(std::string_view text) {
    static const re2::RE2 kBlock(R"((?s)^\s*```\w*\s*\n(.*)\n\s*```\s*$)");
    re2::StringPiece block(text.data(), text.size());
    re2::RE2::FullMatch(block, kBlock, &block);
    return json::ParseStructure({block.data(), block.size()}).value_or(nullptr);
}

// What tells more of failures is for the editor alone.
const std::vector<std::string>& RecordKeys() {
    static const std::vector<std::string> keys = [] {
        const auto& all = json::KeysOf<workflows::AppRuntimeData>();
        std::vector<std::string> visible(all.begin(), all.end());
        for (const std::string_view name : workflows::AppRuntimeData::kJsonOptional) std::erase(visible, name);
        return visible;
    }();
    return keys;
}

// A node's input and output, as the run's document shows them. Members are built only on demand.
class Record {
public:
    // `reader` is the instance whose expression asks.
    Record(const runs::Run& run, const runs::Instance& reader, int node, bool with_offsets)
        : node_(run.Definition().At(node)),
          run_(run),
          reader_(reader),
          with_offsets_(with_offsets),
          passes_(run.Passes(node)),
          newest_(*run.Newest(node)) {
        // Nodes on a cycle leave no index out, and theirs are the long lists.
        if (node_.isInLoop || std::find(passes_.begin(), passes_.end(), -1) == passes_.end()) return;
        std::copy_if(passes_.begin(), passes_.end(), std::back_inserter(gapless_), [](int pass) { return pass >= 0; });
        passes_ = gapless_;
    }
    Record(const Record&) = delete;

    Found Select(Path path) const {
        if (path.Ended()) return {Text()};
        const std::string_view part = path.Next();
        if (!IsPattern(part)) return SelectIn(part, path);
        for (const std::string& key : RecordKeys())
            if (Fits(key, part)) return SelectIn(key, path);
        return kMissing;
    }

private:
    Found SelectIn(std::string_view key, Path path) const {
        if (path.Ended() && key == "output") return {OutputsText()};
        if (path.Ended()) {
            const json::Value member = Member(key);
            return member.is_null() ? kMissing : Found{TextOf(member)};
        }
        const std::string_view part = path.Next();
        if (key == "output") {
            if (part == "#" && path.Ended()) return {std::to_string(passes_.size())};
            const int pass = Pass(part);
            if (pass < 0) return kMissing;
            if (!with_offsets_ || node_.type->localTimes.empty()) return FollowOutput(Output(pass), path);
            json::Value output = Output(pass);
            for (const std::string& place : node_.type->localTimes) AddOffsets(output, Path(place));
            return FollowOutput(output, path);
        }
        if (key == "error") return part == "Error" && path.Ended() ? Found{MessageOf(node_, newest_)} : kMissing;
        if (key != "parameters") return kMissing;
        const json::Value* value = engine::Member(Parameters(), part);
        return value ? Follow(*value, path) : kMissing;
    }

    // -1 when there is no such pass.
    int Pass(std::string_view part) const {
        const auto place = ReadPlace(part);
        if (!place) return -1;
        if (!place->fromEnd) return place->number < passes_.size() ? passes_[place->number] : -1;
        int found = -1;
        std::size_t left = place->number;
        if (left > 0 && HidesEarlier() && --left == 0) return passes_.back();
        for (auto pass = passes_.rbegin(); pass != passes_.rend() && left > 0; ++pass)
            if (const int given = Given(*pass); given >= 0) {
                found = given;
                --left;
            }
        // After nothing but failures, the last of them stands for null.
        if (found < 0 && left > 0 && runs::IsFinal(newest_.status)) return passes_.back();
        return found;
    }

    // Whether this pass has failed in front of the node that asks, which must not take an earlier one's output for it.
    bool HidesEarlier() const {
        if (passes_.empty() || !runs::IsFinal(newest_.status) || Given(passes_.back()) >= 0) return false;
        // The next pass may have left the node out.
        const workflows::Definition& definition = run_.Definition();
        const std::vector<int>* const begun = node_.entry < 0 ? nullptr : &run_.Passes(node_.entry);
        return (!begun || begun->empty() || begun->back() <= passes_.back()) &&
               definition.IsBehind(reader_.node, newest_.node);
    }

    // The newest pass at the same index that gave something, or -1.
    int Given(int pass) const {
        while (pass >= 0 && !Gives(run_.At(static_cast<std::size_t>(pass))))
            pass = run_.At(static_cast<std::size_t>(pass)).previous;
        return pass;
    }

    // A node that reads its own outputs finds that of the pass before, and after an ignored failure that of the last
    // one that went well: else a counter would begin anew. So do those in front of it, which begin the next pass. What
    // another node gives while it waits, such as the address
    // for a callback, counts, too.
    bool Gives(const runs::Instance& instance) const {
        if (instance.status == runs::Status::Done) return true;
        const bool may_count = runs::IsFinal(instance.status) || &instance != &reader_;
        return may_count && instance.output && !instance.output->is_null() && !instance.isOnlyPrinted;
    }

    Found FollowOutput(const json::Value& output, Path path) const {
        const json::Object* members = output.if_object();
        Path rest = path;
        if (members && !path.Ended() && !node_.type->modelText.empty() && rest.Next() == node_.type->modelText &&
            !rest.Ended())
            if (const json::Value* text = members->if_contains(node_.type->modelText); text && text->is_string())
                return Follow(JsonIn(text->get_string()), rest);
        return Follow(output, path);
    }

    const json::Object& Parameters() const { return newest_.parameters ? *newest_.parameters : node_.parameters; }

    const json::Value& Output(int pass) const {
        static const json::Value nothing;
        const runs::Instance& instance = run_.At(static_cast<std::size_t>(pass));
        return instance.isOnlyPrinted ? nothing : runs::OutputOf(instance);
    }
    std::string OutputsText() const {
        std::string text = "[";
        for (const int pass : passes_) text.append(text.size() > 1 ? "," : "").append(json::Text(Output(pass)));
        return text + "]";
    }

    // Every other member; null when there is none of this name.
    json::Value Member(std::string_view key) const {
        if (key == "parameters") return Parameters();
        if (key == "startAt") return json::Value(TimeText(StartAt()));
        if (key == "endAt") return json::Value(TimeText(newest_.endAt));
        if (key == "error") return json::Value(newest_.error);
        if (key == "status") return json::Value(runs::Text(newest_.status));
        if (key == "index") return json::Value(newest_.index);
        if (key == "loopIndex") return json::Value(newest_.loopIndex);
        if (key == "template") return json::Value(node_.app->template_);
        if (key == "name") return json::Value(node_.app->name);
        if (key == "cost") return json::Value(newest_.Cost());
        return nullptr;
    }
    std::string TimeText(base::Time time) const {
        return with_offsets_ && time != base::Time{} ? base::Rfc3339(time) : base::TimeText(time);
    }
    base::Time StartAt() const {
        for (const int pass : passes_)
            if (const auto& instance = run_.At(static_cast<std::size_t>(pass)); instance.startAt != base::Time{})
                return instance.startAt;
        return {};
    }

    std::string Text() const {
        std::string text = "{";
        for (const std::string& key : RecordKeys())
            text.append(text.size() > 1 ? ",\"" : "\"")
                .append(key)
                .append("\":")
                .append(key == "output" ? OutputsText() : json::Text(Member(key)));
        return text + "}";
    }

    const workflows::Definition::Node& node_;
    const runs::Run& run_;
    const runs::Instance& reader_;
    const bool with_offsets_;
    std::span<const int> passes_;
    const runs::Instance& newest_;
    std::vector<int> gapless_;
};

// The node with this id, or the first by its id that fits a pattern. Only those that the run has reached count.
int FindNode(const runs::Run& run, std::string_view part) {
    const workflows::Definition& definition = run.Definition();
    int found = workflows::Definition::kUnknown;
    if (!IsPattern(part)) {
        found = definition.Find(part);
        return found >= 0 && run.HasRun(found) ? found : workflows::Definition::kUnknown;
    }
    for (int node = 0; node < static_cast<int>(definition.Nodes().size()); ++node) {
        const std::string& id = definition.At(node).app->instId;
        if (run.HasRun(node) && Fits(id, part) && (found < 0 || id < definition.At(found).app->instId)) found = node;
    }
    return found;
}

}  // namespace

std::string TextOf(const json::Value& value) {
    if (value.is_string()) return std::string(value.get_string());
    if (value.is_null()) return {};
    std::string text = json::Text(value);
    if (!value.is_double() || text.find('e') == std::string::npos) return text;
    // The longest plain number has 308 digits before its point, or 323 zeros behind it and 17 digits.
    char digits[360];
    return {digits, std::to_chars(digits, digits + sizeof digits, value.get_double(), std::chars_format::fixed).ptr};
}

Found Select(const runs::Run& run, const runs::Instance& reader, std::string_view path, bool with_offsets) {
    Path parts(path);
    const int node = FindNode(run, parts.Next());
    return node < 0 ? kMissing : Record(run, reader, node, with_offsets).Select(parts);
}

}  // namespace engine
