/*
 * Builds a JSON value straight from the events of yaml-cpp's parser. Lists and maps that are still
 * open lie on a stack; whatever is finished goes through Add into the innermost of them, or
 * becomes the root. Values with an anchor are kept for later aliases, and a running count stops
 * texts that would grow too large.
 */
#include "agents/goal/yaml_values.h"

#include <yaml-cpp/eventhandler.h>
#include <yaml-cpp/exceptions.h>
#include <yaml-cpp/parser.h>

#include <map>
#include <sstream>

#include "base/error.h"
#include "base/text/values.h"

namespace agents {
namespace {

// Aliases can make a short text stand for any number of values.
constexpr std::size_t kMaxValues = 1'000'000;

json::Value PlainValue(const std::string& text) {
    const std::string lower = base::Lower(text);
    if (lower == "true") return true;
    if (lower == "false") return false;
    const char first = text.empty() ? 'x' : text[0];
    // JSON decides what a number is: "1.50" becomes 1.5, while "012", "-x" and "2030-01-02" fail
    // to parse and stay texts.
    if (first == '-' || (first >= '0' && first <= '9')) try {
            return json::Parse(text);
        } catch (const base::Error&) {
            // A date, for example.
        }
    return json::Value(text);
}

class JsonBuilder final : public YAML::EventHandler {
public:
    json::Value Take() { return std::move(root_.value); }

    void OnDocumentStart(const YAML::Mark&) override {}
    void OnDocumentEnd() override {}

    void OnNull(const YAML::Mark&, YAML::anchor_t anchor) override { Add({nullptr, 1}, anchor); }
    void OnAlias(const YAML::Mark&, YAML::anchor_t anchor) override {
        const auto known = anchored_.find(anchor);
        // An anchor is noted when its value is complete, so an alias inside that value finds
        // nothing.
        if (known == anchored_.end()) base::ThrowInvalid("a part of the YAML text contains itself");
        // It is counted before it is copied.
        Count(known->second.size);
        Add(known->second, 0);
    }
    void OnScalar(const YAML::Mark&, const std::string& tag, YAML::anchor_t anchor, const std::string& text) override {
        // In a map, a text is a key when none is waiting for its value. Keys aren't interpreted:
        // "true" stays a word.
        const bool is_key = !open_.empty() && open_.back().value.is_object() && !open_.back().key;
        // The parser gives the tag "?" to plain texts without a tag of their own; quoted ones have
        // another.
        const bool is_plain = tag == "?" && !is_key;
        Add({is_plain ? PlainValue(text) : json::Value(text), 1}, anchor);
    }
    void OnSequenceStart(const YAML::Mark&, const std::string&, YAML::anchor_t anchor,
                         YAML::EmitterStyle::value) override {
        open_.push_back({json::Array(), 1, anchor, {}});
    }
    void OnSequenceEnd() override { Close(); }
    void OnMapStart(const YAML::Mark&, const std::string&, YAML::anchor_t anchor, YAML::EmitterStyle::value) override {
        open_.push_back({json::Object(), 1, anchor, {}});
    }
    void OnMapEnd() override { Close(); }

private:
    struct Sized {
        json::Value value;
        // Counts the value itself and all within, keys too: {b: 2} has 3, and [1, {b: 2}] has 5.
        std::size_t size = 0;  // in values
    };
    struct Open : Sized {
        YAML::anchor_t anchor = 0;
        std::optional<std::string> key;
    };

    void Count(std::size_t values) {
        count_ += values;
        if (count_ > kMaxValues) base::ThrowInvalid("the YAML text holds too many values");
    }

    void Add(Sized added, YAML::anchor_t anchor) {
        Count(1);
        if (anchor != 0) {
            // Keeping it for aliases makes a copy, which is counted first.
            Count(added.size);
            anchored_[anchor] = added;
        }
        if (open_.empty()) {
            root_ = std::move(added);
            return;
        }
        Open& outer = open_.back();
        outer.size += added.size;
        if (outer.value.is_array()) {
            outer.value.get_array().push_back(std::move(added.value));
        } else if (outer.key) {
            // If a key comes twice, the later value replaces the earlier one.
            outer.value.get_object()[*outer.key] = std::move(added.value);
            outer.key.reset();
        } else {
            // The key [1, 2] becomes the text "[1,2]".
            outer.key = added.value.is_string() ? std::string(added.value.get_string()) : json::Text(added.value);
        }
    }

    void Close() {
        Open closed = std::move(open_.back());
        // It has to leave the stack first, since Add takes the last entry for the one around it.
        open_.pop_back();
        Add({std::move(closed.value), closed.size}, closed.anchor);
    }

    Sized root_;
    std::vector<Open> open_;  // the innermost last
    std::map<YAML::anchor_t, Sized> anchored_;
    std::size_t count_ = 0;
};

}  // namespace

json::Value ParseYaml(const std::string& text) try {
    std::istringstream stream(text);
    YAML::Parser parser(stream);
    JsonBuilder builder;
    // Reads one document. An empty text has none, so the root stays null.
    parser.HandleNextDocument(builder);
    return builder.Take();
} catch (const YAML::Exception& error) {
    base::ThrowInvalid(error.what());
}

}  // namespace agents
