#include <algorithm>

#include "base/json/json_structure.h"
#include "base/text/values.h"
#include "engine/parameters/parameters.h"
#include "nodes/nodes.h"
#include "runs/bundle.h"
#include "runs/kept/seen_data.h"

namespace nodes {
namespace {

// Ends its branch when the workflow has seen the same data before.
class DeDuplicate final : public engine::BaseApp {
public:
    DeDuplicate(const engine::NodeSetup& setup, runs::SeenData& seen_data)
        : BaseApp(setup), data_(Settings().Text("data")), seen_data_(seen_data) {
        if (Settings().Count() != 1)
            throw base::Error(base::codes::kInvalidParams, "invalid parameters, data is required");
    }

    engine::Outcome Run() override {
        if (!HasData()) return Done(false);
        const runs::Execution& record = Execution().Record();
        // A test knows only what it has seen itself, and no other run knows that.
        const std::string& test = Execution().TestUid();
        const std::string mark = test.empty() ? Mark() : test + "#" + Mark();
        if (seen_data_.Add(record.workflowId, mark, Key(), Execution().SharedId())) return Done(false);
        SetParameter("seen_by", json::Value(seen_data_.RunThatSaw(record.workflowId, mark)));
        // Other branches may have something new.
        engine::Outcome outcome = EndBranch(true);
        outcome.winsRace = false;
        return outcome;
    }

private:
    // Two orders without a number aren't the same order, whatever else stands beside it.
    bool HasData() const {
        const auto is_filled = [](const std::string& text) { return !base::Trim(text).empty(); };
        const workflows::Template* text = engine::TemplateOf(Node(), "data");
        return text ? std::ranges::all_of(ValuesOf(*text), is_filled) : is_filled(data_);
    }

    // Stored marks have backslashes in the values of a longer text. Without them, all that was seen would be new again.
    std::string Mark() const {
        const workflows::Template* text = engine::TemplateOf(Node(), "data");
        if (!text || text->IsWhole() || json::ParseStructure(data_)) return data_;
        std::string mark;
        const std::vector<std::string> values = ValuesOf(*text);
        auto value = values.begin();
        for (const auto& piece : text->pieces) mark += piece.isExpression ? WithBackslashes(*value++) : piece.text;
        return mark;
    }

    static std::string WithBackslashes(std::string_view value) {
        constexpr std::string_view kSigns = "\\\"'\n\r\t\b\f";
        std::string text;
        for (const char c : value) {
            const auto sign = kSigns.find(c);
            if (sign != kSigns.npos) text += '\\';
            if (c != '\0') text += sign == kSigns.npos ? c : "\\\"'nrtbf"[sign];
        }
        return text;
    }

    const std::string data_;
    runs::SeenData& seen_data_;
};

}  // namespace

void AddDeDuplicate(engine::Factory& factory, const Services& services) {
    factory.Add<DeDuplicate>("de-duplicate", services.runs.seenData);
}

}  // namespace nodes
