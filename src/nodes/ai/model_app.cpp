#include "nodes/ai/model_app.h"

#include <fmt/format.h>

namespace nodes {

engine::Outcome ModelApp::Ask(const ai::Request& request) {
    try {
        const std::string answer = ai_.completions.Complete(request).text;
        return Done({{"content", answer}, {"history", json::ToValue(request.messages)}});
    } catch (const base::Error& error) {
        Error(fmt::format("execute llm error: {} {}: {}", request.provider, request.model, error.what()));
        return Fail(error.what(), base::ReasonOf(error, base::Because("other").Quoting(error.what())));
    }
}

}  // namespace nodes
