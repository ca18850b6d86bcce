#pragma once

#include <string>

namespace scripts {

// What the code of a custom node finds beside the language itself: `console`, `http`, `crypto`, `base64`, `sleep`,
// `params` and `exports`. This is a function in JavaScript. It takes the function `CallHost`, the parameters and a
// function that puts an error in words, and returns the steps of a run.
extern const char* const kCustomRuntime;

// The work that JavaScript can't do itself: `request` is a JSON list of an operation and its arguments, and so is the
// answer of a result and an error's text.
std::string CallHost(const std::string& request);

}  // namespace scripts
