/*
 * Compares the values of a node's condition list and turns what goes wrong into messages for a
 * person. The constructor reads the list once into conditions_, NeedVariables then marks
 * conditions whose variable is missing, and Holds evaluates them, so the marking has to come first
 * to have an effect. Evaluation reports trouble by exceptions, which Holds catches and throws
 * again as invalid input, with a translated text and a reason that points at the list.
 */
#include "nodes/flow/condition_node.h"

#include <fmt/format.h>

#include <boost/algorithm/string/replace.hpp>

#include <algorithm>

#include "accounts/accounts.h"
#include "accounts/languages.h"
#include "accounts/projects/projects.h"
#include "base/text/values.h"
#include "config/catalogues.h"
#include "engine/parameters/parameters.h"
#include "engine/parameters/path.h"

namespace nodes {
namespace {

constexpr const char* kList = "condition_list";

// The code is also part of a text key: Refuse looks up "mend." plus the code, so a new code here
// needs a text in the catalogues.
base::Reason ReasonOf(engine::Unreadable::As wanted) {
    using As = engine::Unreadable::As;
    switch (wanted) {
        case As::Boolean: return base::Because("no_boolean");
        case As::DateTime: return base::Because("no_date");
        case As::Pattern: return base::Because("no_pattern");
        case As::Number:
        case As::Integer: break;
    }
    return base::Because("no_number");
}

// "Order › amount" for "order.output.0.Body.amount"; "" where no node or variable gives the value.
std::string NameOfSource(const workflows::Definition& definition, std::string_view expression) {
    // Without a dot, rfind gives npos, and npos + 1 is 0, so the whole expression is taken.
    const std::string_view last = expression.substr(expression.rfind('.') + 1);
    if (expression.starts_with("var.")) return std::string(last);
    const int node = definition.Find(expression.substr(0, expression.find('.')));
    if (node == workflows::Definition::kUnknown) return {};
    const std::string& name = definition.At(node).app->name;
    // A last part of only digits, "-" and "#" would tell a reader nothing, so "order.output.0"
    // gives just "Order".
    return last.find_first_not_of("-0123456789#") == std::string_view::npos ? name : fmt::format("{} › {}", name, last);
}

}  // namespace

ConditionNode::ConditionNode(const engine::NodeSetup& setup, accounts::Accounts& accounts,
                             const config::Catalogues& texts)
    : BaseApp(setup), relation_(Settings().Text("relation")), accounts_(accounts), texts_(texts) {
    if (const json::Value* list = Settings().Find(kList)) json::Read(*list, conditions_);
    const auto compares_times = [](const engine::Condition& condition) { return condition.type == "Date&Time"; };
    if (std::ranges::none_of(conditions_, compares_times)) return;
    std::vector<engine::Condition> moments;  // the same with offsets behind the server's local times
    if (const auto list = WithOffsets(kList)) json::Read(*list, moments);
    // The two lists are matched by position. If WithOffsets gives nothing, moments stays empty and
    // the conditions keep their values as first read.
    for (std::size_t at = 0; at < moments.size(); ++at)
        if (compares_times(conditions_[at]) &&
            engine::HaveOffsets(engine::TextOf(moments[at].value1), engine::TextOf(moments[at].value2)))
            conditions_[at] = std::move(moments[at]);
}

void ConditionNode::NeedVariables() {
    using Parameter = workflows::Definition::Parameter;
    const auto list = std::ranges::find(Node().expressions, kList, &Parameter::key);
    if (list == Node().expressions.end()) return;
    const auto* const written = std::get_if<std::vector<Parameter::Element>>(&list->value);
    // The position in the written list is also used as the index into conditions_, so both must
    // have the same order and length.
    for (std::size_t at = 0; written && at < written->size(); ++at) {
        const auto& members = (*written)[at].members;
        for (const auto& [key, text] : members) {
            const bool is_alone = key == "value1" && text.IsWhole() && members.size() == 1;
            if (is_alone || !engine::ReadsEnvironment(text)) continue;
            const std::vector<engine::Found> values = FoundValuesOf(text);
            auto value = values.begin();
            // The values stand in the order of the expressions, without entries for the plain text
            // between them, so the iterator moves on only at an expression. The first missing
            // variable of a condition is kept; after that the iterator is neither moved nor read.
            for (const auto& piece : text.pieces)
                if (piece.isExpression && conditions_[at].missing.empty())
                    conditions_[at].missing = engine::MissingVariable(piece, *value++);
        }
    }
}

std::optional<bool> ConditionNode::Holds() const {
    try {
        return engine::HandleCondition(conditions_, relation_);
    } catch (const engine::LacksVariable& lack) {
        // The text carries the name for a person to read, and the reason carries it again for code
        // that handles the failure.
        std::string message(texts_.Text(Language(), "mend.no_variable"));
        boost::replace_first(message, "{name}", lack.name);
        base::ThrowInvalid(message, base::Because("no_variable").At(kList).With("name", lack.name));
    } catch (const engine::WrongValue& wrong) {
        Refuse(wrong);
    } catch (const engine::UnknownComparison& unknown) {
        std::string message(texts_.Text(Language(), "mend.no_comparison"));
        boost::replace_first(message, "{value}", unknown.name);
        base::ThrowInvalid(message, base::Because("no_comparison").At(kList).With("value", unknown.name));
    }
}

// Of the person for whom the workflow works.
std::string ConditionNode::Language() const {
    const runs::Execution& run = Execution().Record();
    return accounts_.languages.GetLanguage(accounts_.projects.WorksAs(run.project, run.user));
}

void ConditionNode::Refuse(const engine::WrongValue& wrong) const {
    const std::string language = Language();
    base::Reason reason = ReasonOf(wrong.wanted);
    const std::string name = NameOf(wrong, language);
    const bool is_empty = base::Trim(wrong.text).empty();
    std::string message(texts_.Text(language, is_empty ? "mend.empty" : fmt::format("mend.{}", reason.code)));
    boost::replace_first(message, "{setting}", name);
    // The value goes in after the name, so a "{setting}" inside the value stays as it is. The
    // message takes at most 1000 bytes of it, while the reason below gets the whole text.
    boost::replace_first(message, "{value}", wrong.text.substr(0, 1000));
    // Nothing stands in the quotes around an empty value, so advice needs its name.
    if (is_empty) reason = std::move(reason).With("empty", name);
    base::ThrowInvalid(is_empty ? message : fmt::format("{}: {}", name, message),
                       std::move(reason).At(kList).With("value", wrong.text));
}

// What its author calls the value: by its source, or as the editor calls its field.
std::string ConditionNode::NameOf(const engine::WrongValue& wrong, std::string_view language) const {
    // Looks at the parameter as the author wrote it, because conditions_ holds values and no
    // longer shows where they came from.
    const json::Object* condition = App().parameters.at(kList).at(wrong.condition).if_object();
    const json::Value* written = condition ? condition->if_contains(wrong.value == 1 ? "value1" : "value2") : nullptr;
    const workflows::Template text = workflows::ParseTemplate(written ? engine::TextOf(*written) : "");
    // Only a value that is one whole expression has a single source. For "Total: " followed by an
    // expression, or for a fixed text, the name of the editor's field is used.
    const std::string source = text.IsWhole() ? NameOfSource(Execution().Definition(), text.pieces[0].text) : "";
    return source.empty() ? std::string(texts_.Text(language, wrong.value == 1 ? "condition.value" : "condition.other"))
                          : source;
}

}  // namespace nodes
