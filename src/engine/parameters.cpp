/*
 * Turns the parameters of one node instance into plain JSON values. ParseAppParameters walks the
 * node's parameters and hands those with expressions to Resolve, which fills a text or the
 * elements of a list. GetParsedParameters joins a template's pieces, and Evaluate looks up each
 * expression in the run, its variables or the environment. A value that makes up a whole text is
 * taken as it is, while one between other pieces is escaped for its place.
 */
#include "engine/parameters.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json_structure.h"
#include "base/log.h"
#include "engine/path.h"

namespace engine {
namespace {

using workflows::Definition;
using workflows::Template;

constexpr std::string_view kEnvironment = "var.env.";
constexpr std::string_view kVariable = "var.local.";
// 33,554,432 bytes. The check comes after each piece, so a text may pass the limit by one piece
// before the error.
constexpr std::size_t kMostText = std::size_t(32) << 20;

bool IsNameCharacter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c == '-';
}

// "a.Output.list.*" means the element that belongs to the node's own repetition.
std::string ReplaceIterator(std::string_view expression, int index) {
    std::string replaced(expression);
    const auto output = expression.find(".Output");
    if (output == std::string_view::npos || output == 0 || !IsNameCharacter(expression[output - 1])) return replaced;
    const auto star = expression.find(".*", output);
    if (star == std::string_view::npos) return replaced;
    // Only dots and name characters may stand between ".Output" and the star, so a star further on
    // in some other syntax is left alone. With index 2, "a.Output.list.*" becomes
    // "a.Output.list.2": star points at the dot, hence the 1 added below.
    const std::string_view between = expression.substr(output, star - output);
    if (std::all_of(between.begin(), between.end(), [](char c) { return c == '.' || IsNameCharacter(c); }))
        replaced.replace(star + 1, 1, std::to_string(index));
    return replaced;
}

std::string Variable(std::string_view expression, const runs::Run& run) {
    // The expression must begin with kVariable, which Evaluate has checked. The name ends at the
    // first dot, so "var.local.x.y" reads x, and an unknown name gives an empty text.
    expression.remove_prefix(kVariable.size());
    const auto found = run.Variables().find(std::string(expression.substr(0, expression.find('.'))));
    return found == run.Variables().end() ? std::string() : found->second.variableValue;
}

std::string Evaluate(std::string_view expression, const Scope& scope) {
    const workflows::AppData& app = *scope.run.NodeOf(scope.instance).app;
    if (expression == "execution_uid()") return scope.run.Uid();
    if (expression == "node_id()") return app.instId;
    if (expression == "node_name()") return app.name;
    // The prefixes are tested before ".Output", so a variable's expression that happens to contain
    // ".Output" still reads the variable and not a node's result.
    if (expression.starts_with(kVariable)) return Variable(expression, scope.run);
    if (expression.starts_with(kEnvironment))
        return scope.environment.GetEnvVarFromCache(scope.run.About().project,
                                                    std::string(expression.substr(kEnvironment.size())));
    if (expression.find(".Output") != std::string_view::npos)
        return Select(scope.run, ReplaceIterator(expression, scope.instance.index));
    return Select(scope.run, expression);
}

// Keeps a value inside the quotes that its author has put around the expression, and JSON valid: there an apostrophe
// has no escape, and an object or a list needs no quotes.
void AppendEscaped(std::string& text, std::string_view value, Template::Place place) {
    // Only here does a value go in raw. Any other value without quotes around it falls through to
    // the escapes below, and no quotes are added for it.
    if (place == Template::Place::JsonValue && json::ParseStructure(value)) {
        text += value;
        return;
    }
    const bool is_json = place == Template::Place::JsonString;
    for (const char c : value) {
        switch (c) {
            case '\\': text += "\\\\"; break;
            case '"': text += "\\\""; break;
            // "it's" stays as it is within a JSON string and becomes "it\'s" in any other place.
            case '\'': text += is_json ? "'" : "\\'"; break;
            case '\n': text += "\\n"; break;
            case '\r': text += "\\r"; break;
            case '\t': text += "\\t"; break;
            case '\b': text += "\\b"; break;
            case '\f': text += "\\f"; break;
            case '\0': break;
            default:
                if (is_json && static_cast<unsigned char>(c) < ' ') text += fmt::format("\\u{:04x}", int{c});
                else text += c;
        }
    }
}

json::Value Resolve(const Definition::Parameter& parameter, const Scope& scope) {
    if (const auto* text = std::get_if<Template>(&parameter.value))
        return json::Value(GetParsedParameters(*text, scope));
    json::Array list;
    for (const auto& element : std::get<std::vector<Definition::Parameter::Element>>(parameter.value)) {
        // An element that is itself a text with pieces becomes a string. The others keep their
        // value, of which only some members may need filling.
        if (!element.text.pieces.empty()) {
            list.emplace_back(GetParsedParameters(element.text, scope));
            continue;
        }
        // The copy keeps the members without expressions, and the loop overwrites the rest. An
        // element with such members must hold an object, since get_object doesn't convert.
        json::Value& value = list.emplace_back(element.value);
        for (const auto& [key, text] : element.members) value.get_object()[key] = GetParsedParameters(text, scope);
    }
    return list;
}

// Decides whether the debug log shows "***" in place of a value: for these exact keys, or when a
// template anywhere in the parameter, including the members of list elements, reads the
// environment.
bool IsSecret(const Definition::Parameter& parameter) {
    for (const std::string_view key : {"header_token", "header_password", "password", "token"})
        if (parameter.key == key) return true;
    if (const auto* text = std::get_if<Template>(&parameter.value)) return ReadsEnvironment(*text);
    const auto& list = std::get<std::vector<Definition::Parameter::Element>>(parameter.value);
    return std::any_of(list.begin(), list.end(), [](const auto& element) {
        return ReadsEnvironment(element.text) ||
               std::any_of(element.members.begin(), element.members.end(),
                           [](const auto& member) { return ReadsEnvironment(member.second); });
    });
}

}  // namespace

json::Object ParseAppParameters(const Scope& scope) {
    const Definition::Node& node = scope.run.NodeOf(scope.instance);
    json::Object resolved;
    resolved.reserve(node.parameters.size());
    // Both stand in the same order.
    auto next = node.expressions.begin();
    for (const auto& [key, value] : node.parameters) {
        // Walks both sequences at once, and next moves on only after a match. With parameters a,
        // b, c and an expression for b alone, a is copied, b is resolved and c is copied because
        // next has reached the end. If the orders differed, next would get stuck and the remaining
        // expressions would stay unresolved.
        if (next == node.expressions.end() || std::string_view(key) != next->key) {
            resolved.emplace(key, value);
            continue;
        }
        const auto added = resolved.emplace(key, Resolve(*next, scope)).first;
        // Asking for the level first spares the work of turning each value into text when nobody
        // logs it. The format cuts the value to 1000 characters.
        if (base::log::Enabled(base::log::Level::Debug))
            base::log::Debug("[{}] Template:{}, Key:{}, After:{:.1000}", scope.run.Uid(), node.app->template_,
                             next->key, IsSecret(*next) ? "***" : TextOf(added->value()));
        ++next;
    }
    return resolved;
}

std::string GetParsedParameters(const Template& text, const Scope& scope) {
    // Nothing surrounds the value here, so there are no quotes to protect and escaping would only
    // alter it.
    if (text.IsWhole()) return Evaluate(text.pieces[0].text, scope);
    std::string parsed;
    for (const Template::Piece& piece : text.pieces) {
        if (piece.isExpression) AppendEscaped(parsed, Evaluate(piece.text, scope), piece.place);
        else parsed += piece.text;
        // One that holds itself twice would soon fill the memory.
        if (parsed.size() > kMostText)
            throw base::Error(base::codes::kInvalidParams, "a parameter becomes longer than 32 MB");
    }
    return parsed;
}

// Looks at expressions alone: the same prefix in the author's literal text reveals nothing.
bool ReadsEnvironment(const Template& text) {
    return std::any_of(text.pieces.begin(), text.pieces.end(), [](const Template::Piece& piece) {
        return piece.isExpression && piece.text.starts_with(kEnvironment);
    });
}

}  // namespace engine
