#include "nodes/ai/model_app.h"

#include <fmt/format.h>

#include "base/text/values.h"

namespace nodes {

engine::Outcome ModelApp::Ask(const ai::Request& request) {
    try {
        const ai::Completion answer = ai_.completions.Complete(request);
        json::Value output{{"content", answer.text}, {"history", json::ToValue(request.messages)}};
        // The next node would take a beginning for the whole answer, and an empty text for a "no".
        if (answer.IsCutOff())
            return Fail("the answer reached its maximum length", base::Because("model_length"), std::move(output));
        if (base::Trim(answer.text).empty())
            return Fail("the model gave no answer", base::Because("model_silent"), std::move(output));
        return Done(std::move(output));
    } catch (const base::Error& error) {
        Error(fmt::format("execute llm error: {} {}: {}", request.provider, request.model, error.what()));
        return Fail(error.what(), base::ReasonOf(error, base::Because("other").Quoting(error.what())));
    }
}

}  // namespace nodes
