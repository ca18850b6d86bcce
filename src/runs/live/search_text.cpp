#include "runs/live/search_text.h"

#include <boost/algorithm/string/replace.hpp>

#include <set>

#include "base/text/characters.h"
#include "config/catalogues.h"
#include "runs/live/document.h"

namespace runs {
namespace {

constexpr std::size_t kMaxBytes = 4000;

// Stored times would only fill the index. A long text with both characters is skipped, too.
bool IsTimeFormat(std::string_view text) {
    return text.size() >= 19 && text.find('-') != text.npos && text.find(':') != text.npos;
}

// Joins parts with one blank between them, until there are more than enough.
class Words {
public:
    void Add(std::string_view part) {
        if (!first_) text_ += ' ';
        first_ = false;
        // A little more than fits, so that the last character can be seen whole.
        text_ += part.substr(0, kMaxBytes + 1);
    }

    // The values of a JSON value as one part, unless the text has them already: nodes hand on what they were given.
    void AddValues(const json::Value& value) {
        Words inner;
        inner.Walk(value);
        if (!Has(inner.text_)) Add(inner.text_);
    }

    bool IsFull() const { return text_.size() > kMaxBytes; }

    std::string Take() && {
        if (IsFull()) {
            std::size_t end = kMaxBytes;
            while (end > 0 && (static_cast<unsigned char>(text_[end]) & 0xc0) == 0x80) --end;
            text_.resize(end);
        }
        return base::Composed(text_);
    }

    void Walk(const json::Value& value) {
        if (IsFull()) return;
        if (value.is_string()) {
            const std::string_view text = value.get_string();
            if (!text.empty() && !IsTimeFormat(text)) Add(text);
        } else if (value.is_number()) {
            Add(Number(value));
        } else if (value.is_bool()) {
            Add(value.get_bool() ? "true" : "false");
        } else if (value.is_array()) {
            for (const json::Value& item : value.get_array()) Walk(item);
        } else if (value.is_object()) {
            for (const auto& member : value.get_object()) Walk(member.value());
        }
    }

private:
    // As people write them: an order number stays in one piece, however long it is.
    static std::string Number(const json::Value& value) { return json::Text(value); }

    bool Has(std::string_view part) const {
        for (std::size_t at = text_.find(part); at != text_.npos; at = text_.find(part, at + 1)) {
            const std::size_t end = at + part.size();
            if ((at == 0 || text_[at - 1] == ' ') && (end == text_.size() || text_[end] == ' ')) return true;
        }
        return false;
    }

    std::string text_;
    bool first_ = true;
};

// What the run's page says of each node that has failed, in any language: people search for what they read there.
void AddFailures(Words& words, const Run& run) {
    static const std::vector<std::string> texts = config::Catalogues().InAllLanguages("run.failed_at");
    constexpr std::size_t kMaxNodes = 3;
    std::set<int> nodes;
    for (const Instance& instance : run.Instances()) {
        if (instance.status != Status::Error || !nodes.insert(instance.node).second) continue;
        for (const std::string& text : texts)
            words.Add(boost::replace_first_copy(text, "{name}", run.NodeOf(instance).app->name));
        if (nodes.size() == kMaxNodes) return;
    }
}

}  // namespace

std::string FlattenJsonText(std::string_view text) try {
    Words words;
    words.Walk(json::Parse(text));
    return std::move(words).Take();
} catch (const base::Error&) {
    return {};
}

std::string ExtractSearchText(const Execution& execution, const Passes* passes) {
    Words words;
    for (const std::string* label :
         {&execution.name, &execution.uid, &execution.status, &execution.executor, &execution.triggerApp})
        words.Add(*label);
    if (passes) AddFailures(words, passes->OfRun());
    for (const std::string* data : {&execution.triggerData, &execution.workflowOutput})
        if (!data->empty()) words.Add(FlattenJsonText(*data));
    if (!passes) return std::move(words).Take();

    const auto shown = ShownPasses(passes->OfRun());
    for (std::size_t node = 0; node < shown.size() && !words.IsFull(); ++node) {
        const workflows::AppData& app = *passes->OfRun().Definition().Nodes()[node].app;
        words.Add(app.name);
        words.Add(app.template_);
        words.AddValues(app.parameters);
        passes->Read(shown[node], [&, left = shown[node].size()](const Instance& pass) mutable {
            if (pass.output) words.AddValues(*pass.output);
            if (--left == 0) {
                if (!pass.error.empty()) words.Add(pass.error);
                if (pass.parameters) words.AddValues(*pass.parameters);
            }
            return !words.IsFull();
        });
    }
    return std::move(words).Take();
}

}  // namespace runs
