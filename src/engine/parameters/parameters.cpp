/*
 * Resolves the expressions in a node's settings against a run, so that `<{{node_id()}}>` becomes
 * `<me>`. The work has two halves: reading copies the values out of the run, which is locked
 * meanwhile, and filling later puts these copies into the texts. Both halves walk the texts of a
 * setting in the same order, and only this order pairs a value with its expression. `Find` decides
 * what an expression reads. What is built upon it differs in how it treats null, missing values
 * and escaping.
 */
#include "engine/parameters/parameters.h"

#include <algorithm>
#include <iterator>

#include "base/json/json_structure.h"
#include "base/log/log.h"
#include "base/text/values.h"
#include "engine/parameters/escaping.h"
#include "engine/parameters/path.h"

namespace engine {
namespace {

using workflows::Definition;
using workflows::Template;

// Both prefixes end with their dot, so the name begins right behind them.
constexpr std::string_view kEnvironment = "var.env.";
constexpr std::string_view kVariable = "var.local.";
// In bytes, 33554432 of them; a text of exactly this size still passes.
constexpr std::size_t kMaxText = std::size_t(32) << 20;

// Knows ASCII only: no byte of a letter such as "ä" counts.
bool IsNameCharacter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c == '-';
}

// "a.Output.list.*" means the element that belongs to the node's own repetition.
std::string ReplaceIterator(std::string_view expression, int index) {
    std::string replaced(expression);
    // Case matters: `.output` holds a node's results, and `.Output` is a member within them. With
    // index 2, `a-1.output.0.Output.*` becomes `a-1.output.0.Output.2`, which is the third
    // element.
    const auto output = expression.find(".Output");
    if (output == std::string_view::npos || output == 0 || !IsNameCharacter(expression[output - 1])) return replaced;
    const auto star = expression.find(".*", output);
    if (star == std::string_view::npos) return replaced;
    const std::string_view between = expression.substr(output, star - output);
    // A second star, a blank or a `#` on the way leaves the expression as it is, and its stars are
    // then followed as patterns. `star` is the place of the dot, so the star itself stands one
    // further.
    if (std::all_of(between.begin(), between.end(), [](char c) { return c == '.' || IsNameCharacter(c); }))
        replaced.replace(star + 1, 1, std::to_string(index));
    return replaced;
}

// The expression must begin with `kVariable`. What follows the name is ignored:
// `var.local.count.more` reads `count`. A value that was set during the run goes before the
// initial one.
Found Variable(std::string_view expression, const Scope& scope) {
    const runs::Run& run = scope.run;
    expression.remove_prefix(kVariable.size());
    const std::string name(expression.substr(0, expression.find('.')));
    if (const auto set = run.Variables().find(name); set != run.Variables().end()) return {set->second.variableValue};
    const auto initial = run.initialValues.find(name);
    return initial == run.initialValues.end() ? Found{.isMissing = true} : Found{initial->second};
}

// The order decides: fixed names must match as a whole, then come the two prefixes, and all else
// is a path that begins with a node. Relies on an expression without blanks around it, as these
// comparisons are exact.
Found Find(std::string_view expression, const Scope& scope) {
    const workflows::AppData& app = *scope.run.NodeOf(scope.instance).app;
    if (expression == "execution_uid()") return {scope.run.Uid()};
    if (expression == "node_id()") return {app.instId};
    if (expression == "node_name()") return {app.name};
    if (expression.starts_with(kVariable)) return Variable(expression, scope);
    if (expression.starts_with(kEnvironment)) {
        // Unlike a workflow's variable, this one keeps the dots in its name: `var.env.KEY.more`
        // reads `KEY.more`. An empty value counts as missing, since the cache's answer is a plain
        // text.
        std::string value = scope.environment.GetEnvVarFromCache(scope.run.Record().project,
                                                                 std::string(expression.substr(kEnvironment.size())));
        return {.text = value, .isMissing = value.empty()};
    }
    const bool may_iterate = expression.find(".Output") != std::string_view::npos;
    const std::string path = may_iterate ? ReplaceIterator(expression, scope.instance.index) : std::string(expression);
    return Select(scope.run, scope.instance, path, scope.withOffsets);
}

// Null becomes an empty text, and only a value that isn't there becomes the scope's mark.
std::string Evaluate(std::string_view expression, const Scope& scope) {
    Found found = Find(expression, scope);
    return found.isMissing ? std::string(scope.missing) : std::move(found.text).value_or("");
}

void CheckSize(std::size_t size) {
    // A value that contains itself twice would soon fill the memory.
    if (size > kMaxText) throw base::Error(base::codes::kInvalidParams, "a parameter becomes longer than 32 MB");
}

// Of the headers that a setting holds, as the node will see them.
std::string ContentType(const Definition::Node& node, std::string_view headers, const Scope& scope) {
    const json::Value* written = node.parameters.if_contains(headers);
    if (!written) return {};
    const Template* text = TemplateOf(node, headers);
    // Headers may hold expressions of their own, so these are resolved before the text is parsed.
    // If it isn't an object, the type stays empty. When several names fit, the last one counts.
    const auto fields = json::ParseStructure(text ? GetParsedParameters(*text, scope) : TextOf(*written));
    std::string type;
    if (fields && fields->is_object())
        for (const auto& [name, value] : fields->get_object())
            if (base::SameIgnoringCase(name, "Content-Type")) type = TextOf(value);
    return type;
}

// A setting with `typedBy` takes its escaping from the content type in the headers that `typedBy`
// names, and others have a fixed one. A key that the node's type doesn't list gets none. This may
// read the run, so it belongs to the reading half.
std::string_view EscapingOf(const Definition::Node& node, std::string_view key, const Scope& scope) {
    const auto setting = std::ranges::find(node.type->settings, key, &workflows::NodeSetting::key);
    if (setting == node.type->settings.end()) return {};
    return setting->typedBy.empty() ? setting->escaping : EscapingFor(ContentType(node, setting->typedBy, scope));
}

// Calls `use` with each text that has expressions.
template <class Use>
void ForEachText(const Definition::Parameter& parameter, const Use& use) {
    if (const auto* text = std::get_if<Template>(&parameter.value)) return use(*text);
    for (const auto& element : std::get<std::vector<Definition::Parameter::Element>>(parameter.value)) {
        // `ReadParameter::Fill` takes the values in this same order: elements from first to last,
        // and an element's members as they are listed. Change one only together with the other. An
        // element has either a text or members, since filling passes over the members of one that
        // has a text.
        if (!element.text.pieces.empty()) use(element.text);
        for (const auto& member : element.members) use(member.second);
    }
}

// Gives one value for each expression, in their order, as `Fill` expects. A text that is a single
// expression skips the limit on size, as nothing is multiplied there.
std::vector<std::string> Read(const Template& text, const Scope& scope) {
    if (text.IsWhole()) return {Evaluate(text.pieces[0].text, scope)};
    return ValuesOf(text, scope);
}

// A text that consists of one expression becomes its value unchanged, without escaping. Otherwise
// the size is checked once more, because the author's own words and the escaping add to what the
// values had.
std::string Fill(const Template& text, std::vector<std::string> values, std::string_view escaping) {
    if (text.IsWhole()) return std::move(values.front());
    std::string filled = FillText(text, std::move(values), escaping);
    CheckSize(filled.size());
    return filled;
}

// A setting whose expressions have been read, and that isn't filled in yet.
struct ReadParameter {
    // Does all that needs the run, including the headers that decide on the escaping. It keeps a
    // pointer to the parameter, so the node's definition must outlive this object.
    ReadParameter(const Definition::Parameter& of, const Scope& scope)
        : parameter(&of), escaping(EscapingOf(scope.run.NodeOf(scope.instance), of.key, scope)) {
        ForEachText(of, [&](const Template& text) { values.push_back(Read(text, scope)); });
    }

    // Moves the values out, so a second call would fill in texts that have been emptied.
    json::Value Fill() {
        auto next = values.begin();
        // The member `Fill` hides the function of the same name, hence the qualified call.
        const auto fill = [&](const Template& text) { return engine::Fill(text, std::move(*next++), escaping); };
        if (const auto* text = std::get_if<Template>(&parameter->value)) return json::Value(fill(*text));
        json::Array list;
        for (const auto& element : std::get<std::vector<Definition::Parameter::Element>>(parameter->value)) {
            if (!element.text.pieces.empty()) {
                list.emplace_back(fill(element.text));
                continue;
            }
            // Starts from a copy of the element as written and replaces only the members with
            // expressions: `{"t":"<{{node_id()}}>","n":1}` keeps its `n` and gets `<me>` as its
            // `t`.
            json::Value& value = list.emplace_back(element.value);
            for (const auto& [key, text] : element.members) value.get_object()[key] = fill(text);
        }
        return list;
    }

    const Definition::Parameter* parameter;
    std::string_view escaping;
    std::vector<std::vector<std::string>> values;  // of each text, in their order
};

// Fills without escaping and notes which ranges of the result came from values, each as its begin
// and the place behind its end. With the value "x", `a/{{..}}` gives "a/x" and the range 2 to 3.
FilledText Filled(std::string_view key, const Template& text, const Scope& scope) {
    FilledText filled{.setting = std::string(key)};
    const std::vector<std::string> values = ValuesOf(text, scope);
    auto next = values.begin();
    for (const Template::Piece& piece : text.pieces) {
        const std::size_t begin = filled.text.size();
        filled.text += piece.isExpression ? base::WithoutLineBreak(*next++) : std::string_view(piece.text);
        // Values from the project's environment get no range and so count as written by the
        // author.
        if (piece.isExpression && !piece.text.starts_with(kEnvironment))
            filled.values.push_back({begin, filled.text.size()});
    }
    return filled;
}

// Whether an expression begins like this.
bool Reads(const Template& text, std::string_view beginning) {
    return std::ranges::any_of(text.pieces, [&](const Template::Piece& piece) {
        return piece.isExpression && piece.text.starts_with(beginning);
    });
}

// Elements without a text have no pieces, and so answer no by themselves.
bool Reads(const Definition::Parameter& parameter, std::string_view beginning) {
    if (const auto* text = std::get_if<Template>(&parameter.value)) return Reads(*text, beginning);
    const auto& list = std::get<std::vector<Definition::Parameter::Element>>(parameter.value);
    return std::ranges::any_of(list, [&](const auto& element) {
        return Reads(element.text, beginning) || std::ranges::any_of(element.members, [&](const auto& member) {
                   return Reads(member.second, beginning);
               });
    });
}

// Either the node's type declares the setting secret, or one of its expressions shows an
// environment variable.
bool IsSecret(const Definition::Node& node, const Definition::Parameter& parameter) {
    return node.type->IsSecret(parameter.key) || Reads(parameter, kEnvironment);
}

}  // namespace

std::function<json::Object()> ParseAppParameters(const Scope& scope) {
    const Definition::Node& node = scope.run.NodeOf(scope.instance);
    std::vector<ReadParameter> read;
    read.reserve(node.expressions.size());
    for (const Definition::Parameter& parameter : node.expressions) read.emplace_back(parameter, scope);
    // Holds references to the run and the node but not to the scope, which may be gone by the time
    // this is called. It is mutable because filling uses up the values.
    return [&run = scope.run, &node, read = std::move(read)]() mutable {
        json::Object filled;
        filled.reserve(node.parameters.size());
        // Both lists are in the same order.
        auto next = read.begin();
        for (const auto& [key, value] : node.parameters) {
            // `next` moves on only when its key comes up. If the two lists differed in order, it
            // would get stuck, and all later settings would keep their expressions as written.
            if (next == read.end() || std::string_view(key) != next->parameter->key) {
                filled.emplace(key, value);
                continue;
            }
            const auto added = filled.emplace(key, next->Fill()).first;
            // Asked beforehand, because turning a large value into text costs time even if nobody
            // logs it.
            if (base::log::Enabled(base::log::Level::Debug))
                base::log::Debug("[{}] Template:{}, Key:{}, After:{:.1000}", run.Uid(), node.app->template_,
                                 next->parameter->key,
                                 IsSecret(node, *next->parameter) ? "***" : TextOf(added->value()));
            ++next;
        }
        return filled;
    };
}

std::function<json::Value()> ParseAppParameter(std::string_view key, const Scope& scope) {
    const Definition::Node& node = scope.run.NodeOf(scope.instance);
    const auto found = std::ranges::find(node.expressions, key, &Definition::Parameter::key);
    // An empty function, which must be tested before it is called.
    if (found == node.expressions.end()) return nullptr;
    return [read = ReadParameter(*found, scope)]() mutable { return read.Fill(); };
}

std::string GetParsedParameters(const Template& text, const Scope& scope, std::string_view escaping) {
    return Fill(text, Read(text, scope), escaping);
}

const Template* TemplateOf(const Definition::Node& node, std::string_view key) {
    const auto found = std::ranges::find(node.expressions, key, &Definition::Parameter::key);
    // A setting that is a list gives null, too, though its elements may have expressions.
    return found == node.expressions.end() ? nullptr : std::get_if<Template>(&found->value);
}

std::vector<Found> FoundValuesOf(const Template& text, const Scope& scope) {
    std::vector<Found> values;
    std::size_t size = 0;
    for (const Template::Piece& piece : text.pieces) {
        if (!piece.isExpression) continue;
        // Checked after each value, so that a text naming a large one many times stops early. Null
        // and missing values keep their place in the list, but add nothing to the size.
        if (const auto& value = values.emplace_back(Find(piece.text, scope)).text) size += value->size();
        CheckSize(size);
    }
    return values;
}

std::string_view MissingVariable(const Template::Piece& piece, const Found& value) {
    const std::string_view expression = piece.text;
    // The view points into the piece, which must outlive it. `Find` has already marked empty
    // variables as missing.
    return value.isMissing && expression.starts_with(kEnvironment) ? expression.substr(kEnvironment.size()) : "";
}

std::vector<std::string> ValuesOf(const Template& text, const Scope& scope) {
    std::vector<std::string> values;
    for (Found& value : FoundValuesOf(text, scope))
        values.push_back(value.isMissing ? std::string(scope.missing) : std::move(value.text).value_or(""));
    return values;
}

std::vector<FilledText> FilledTextsOf(std::string_view key, const Scope& scope) {
    const Definition::Node& node = scope.run.NodeOf(scope.instance);
    std::vector<FilledText> texts;
    // Splits what one text gives into its elements, so a single expression may add several or
    // none.
    const auto add = [&](const FilledText& text) { std::ranges::move(text.Elements(), std::back_inserter(texts)); };
    const auto add_plain = [&](const json::Value& value) { add({.setting = std::string(key), .text = TextOf(value)}); };
    const auto found = std::ranges::find(node.expressions, key, &Definition::Parameter::key);
    // Without expressions the setting is taken as written; if the node doesn't have it at all, the
    // result is empty.
    if (found == node.expressions.end()) {
        if (const json::Value* const value = node.parameters.if_contains(key)) add_plain(*value);
    } else if (const auto* const text = std::get_if<Template>(&found->value)) {
        add(Filled(key, *text, scope));
    } else {
        for (const auto& element : std::get<std::vector<Definition::Parameter::Element>>(found->value))
            if (element.text.pieces.empty()) add_plain(element.value);
            else add(Filled(key, element.text, scope));
    }
    return texts;
}

std::string_view ForLog(const Definition::Node& node, std::string_view text) {
    const bool has_secret =
        std::ranges::any_of(node.expressions, [&](const auto& parameter) { return IsSecret(node, parameter); });
    return has_secret ? "*** (not logged: the node's settings hold a secret)" : text;
}

json::Object WithVariables(json::Object settings, const std::string& project, accounts::EnvVars& environment) {
    const auto fill = [&](json::Value& value) {
        if (!value.is_string()) return;
        const Template text = workflows::ParseTemplate(value.get_string());
        std::vector<std::string> values;
        // Other expressions get an empty value instead of being skipped, or the later values would
        // move to the wrong places: with KEY as "k", `{{node_id()}}/{{var.env.KEY}}` becomes "/k".
        for (const Template::Piece& piece : text.pieces)
            if (piece.isExpression)
                values.push_back(piece.text.starts_with(kEnvironment)
                                     ? environment.GetEnvVarFromCache(project, piece.text.substr(kEnvironment.size()))
                                     : "");
        // A text without expressions stays untouched.
        if (!values.empty()) value = Fill(text, std::move(values), {});
    };
    // Reaches the texts of the settings and those directly in a list; what lies deeper, or in
    // objects, stays as it was written.
    for (auto& setting : settings) {
        fill(setting.value());
        if (json::Array* const list = setting.value().if_array())
            for (json::Value& element : *list) fill(element);
    }
    return settings;
}

bool ReadsEnvironment(const Template& text) { return Reads(text, kEnvironment); }

// Parses every text anew and stops at the first that fits. Only the values of objects are looked
// at, not their keys, and numbers, booleans and null never fit.
bool HasText(const json::Value& setting, const std::function<bool(const Template&)>& is_wanted) {
    const auto has = [&](const json::Value& part) { return HasText(part, is_wanted); };
    if (const json::Array* list = setting.if_array()) return std::ranges::any_of(*list, has);
    if (const json::Object* object = setting.if_object())
        return std::ranges::any_of(*object, [&](const auto& member) { return has(member.value()); });
    return setting.is_string() && is_wanted(workflows::ParseTemplate(setting.get_string()));
}

bool ReadsVariables(const Definition::Node& node) {
    // The stop condition is kept apart from the expressions of the settings, so its two sides are
    // asked separately.
    return Reads(node.stopValue1, kVariable) || Reads(node.stopValue2, kVariable) ||
           std::ranges::any_of(node.expressions, [](const auto& parameter) { return Reads(parameter, kVariable); });
}

}  // namespace engine
