/*
 * Maps an exception to a key and values that pages can show. A reason that already has a page
 * wins; then a ModelError is sorted by its code and kind; anything else becomes a general failure
 * with its `what()`. The provider's own words are used only when no more exact reason fits.
 */
#include "agents/transcripts/failure_text.h"

#include <algorithm>
#include <string>

#include "ai/models/model_error.h"
#include "base/json/page_text.h"
#include "base/text/values.h"

namespace agents {
namespace {

// The provider's sentence, without the JSON around it.
std::string WordsIn(const std::string& body) {
    try {
        const json::Value answer = json::Parse(body);
        const json::Value* value = &answer;
        // Goes inwards as far as the keys exist. {"error":{"message":"x"}} takes two steps and
        // {"error":"x"} one, and both give x. If no string is reached, the whole body is returned.
        for (const std::string_view key : {"error", "message"}) {
            const json::Object* const object = value->if_object();
            if (const json::Value* const inner = object ? object->if_contains(key) : nullptr) value = inner;
        }
        if (value->is_string()) return std::string(value->get_string());
    } catch (const base::Error&) {
        // It is no JSON.
    }
    return body;
}

base::Reason ReasonOf(const ai::ModelError& error) {
    const base::Reason& why = error.Why();
    if (why.code == "model_key") return base::OnPages("agent.wrong_key");
    if (why.code == "model_limit") return base::OnPages("agent.rate_limit");
    // Starts from a copy of the reason, so that its values, such as the model's name, reach the
    // page.
    if (why.code == "model_name") return base::Reason(why).OnPages("mend.model_name");
    if (why.code == "model_address") return base::OnPages("mend.model_address");
    // Stands before the check of the length, so only errors of the kind Refused can count as too
    // long or be quoted.
    if (why.code == "model_down" || error.GetKind() != ai::ModelError::Kind::Refused)
        return base::OnPages("agent.model_down");
    if (error.IsTooLong()) return base::OnPages("agent.window_full");
    return base::OnPages("agent.model_said").With("words", WordsIn(why.detail));
}

}  // namespace

json::Object FailureText(const std::exception& error) {
    if (const base::Reason known = base::WholeReasonOf(error); !known.page.empty()) return json::PageText(known);
    if (const auto* const refusal = dynamic_cast<const ai::ModelError*>(&error))
        return json::PageText(ReasonOf(*refusal));
    return json::PageText(base::OnPages("agent.failed").With("cause", error.what()));
}

}  // namespace agents
