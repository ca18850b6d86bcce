#pragma once

#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace agents {

// Hides what some models write of their reasoning between tags, while their answer arrives in pieces: "think",
// "thinking" and "antml:thinking". Others write the call of a tool as text; then people see only what it tells them.
// All else is shown, as soon as it can't be part of such a tag. One for each call of a model.
class StreamSanitizer {
public:
    // `tools`: whose calls tell people nothing, and are hidden whole.
    explicit StreamSanitizer(std::function<void(std::string_view)> on_text, std::vector<std::string_view> tools = {})
        : on_text_(std::move(on_text)), tools_(std::move(tools)) {}

    void Write(std::string_view piece);
    // Nothing more comes. What stands behind an open tag is shown if the answer is whole: the tag was only mentioned.
    void Flush(bool is_whole = true);

private:
    void Process(bool is_final);
    std::size_t Take(std::string_view text, std::size_t known, bool is_final);
    void TakeTag(std::string_view tag, std::string_view behind);
    void TakeThinking(std::string_view tag);
    bool IsOfCall(std::string_view tag, std::string_view behind);
    bool IsWithinLine() const;
    std::size_t TakeHeld(std::string_view text, std::size_t known, bool is_final);
    bool MayHide(std::string_view text) const;
    void Emit(std::string_view text);
    void Show();

    const std::function<void(std::string_view)> on_text_;
    const std::vector<std::string_view> tools_;
    std::string pending_;
    std::size_t known_ = 0;  // how much of it was searched for the end of what it begins with
    // An answer may consist of reasoning alone. Until there is something else, nothing is shown.
    bool has_begun_ = false;
    std::string shown_;  // since the last piece
    std::string tag_;    // what follows on it decides whether it is shown; "": none
    int depth_ = 0;      // of open thinking tags
    std::string call_;   // the tool whose call is being written; "": none
    std::string held_;   // the tag whose content is shown in another form, once all of it is there; "": none
    std::set<std::string> unclosed_;  // tags without an end, once the whole answer is there
    std::string line_;                // the beginning of the line that was shown last
    bool is_code_ = false;            // it belongs to a block of code, where tags are only mentioned
    std::string hidden_;              // since the first of them
};

// What people get to see of a whole answer.
std::string VisibleText(std::string_view answer, std::vector<std::string_view> tools = {});

}  // namespace agents
