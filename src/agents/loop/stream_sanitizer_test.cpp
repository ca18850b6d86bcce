/*
 * Checks both what is shown and when. Shown feeds an answer in pieces and marks the end of each,
 * so the expected strings also tell how long text was withheld. Further tests use VisibleText on
 * whole answers with named tools, compare all ways to cut one text, and bound the time for long
 * answers that keep the sanitizer waiting.
 */
#include "agents/loop/stream_sanitizer.h"

#include <gtest/gtest.h>

#include <ctime>
#include <vector>

#include "base/text/values.h"

namespace agents {
namespace {

// What is shown after each piece, separated by "|"; the last part comes with the end.
std::string Shown(const std::vector<std::string>& pieces) {
    std::string shown;
    StreamSanitizer sanitizer([&](std::string_view text) { shown += text; });
    for (const std::string& piece : pieces) {
        sanitizer.Write(piece);
        // The mark comes after Write has returned, so what stands before it was shown without
        // waiting for the next piece.
        shown += '|';
    }
    sanitizer.Flush();
    return shown;
}

TEST(StreamSanitizer, HidesReasoningAndNothingElse) {
    // In "a <" and "b>", the "a " is out at once, while "<" waits because it may begin any tag;
    // "<b" then settles it, hence "a |<b>|". "<tool_call> is a tag" appears behind the mark, since
    // just the end of the answer proves that no end tag comes.
    const struct {
        std::vector<std::string> pieces;
        std::string_view expected;
    } cases[] = {
        {{"Hello ", "there"}, "Hello |there|"},
        {{"<thi", "nk>hm</think>", " answer"}, "|| answer|"},
        {{" <think>hm</think> \n"}, "|"},
        {{"<think>hm"}, "|"},
        {{"<think>hm</thinking>answer"}, "answer|"},
        {{"a <b>bold</b> word, 1 < 2"}, "a <b>bold</b> word, 1 < 2|"},
        {{"a <think>hm</think> b"}, "a  b|"},
        {{"a </think> b"}, "a </think> b|"},
        {{"put it into <thinking>, then", " write"}, "put it into ||<thinking>, then write"},
        {{"a <", "b>"}, "a |<b>|"},
        {{"a <t", "able>"}, "a |<table>|"},
        {{"a <th"}, "a |<th"},
        {{"a << think"}, "a << think|"},
        {{"a < <think>hm</think>b"}, "a < b|"},
        {{"<table>x"}, "<table>x|"},
        {{"<thinking>x</thinking>y"}, "y|"},
        {{"<attempt_completion><result>Hello</result></attempt_completion>"}, "Hello|"},
        {{"<think>hm</think><attempt_comp", "letion>\n<result>1 < 2</res", "ult>\n</attempt_completion>"},
         "|\n1 < 2|\n|"},
        {{"Well.\n<ask_followup_question><question>Who?</question></ask_followup_question>"}, "Well.\nWho?|"},
        {{"<ask_followup_question><question>Which size?</question><options>[\"S\",", "\"M\"]</options></ask_followup_",
          "question>"},
         "Which size?|\n- S\n- M||"},
        {{"Bye!\n<end_session/>", "\n<end_session></end_session>"}, "Bye!\n|\n|"},
        {{"<tool_call>{\"name\":\"attempt_completion\",\"arg", "uments\":{\"result\":\"Hello\"}}</tool_call>"},
         "|Hello|"},
        {{"<tool_call>{\"name\":\"read\",\"arguments\":{\"path\":\"a\"}}</tool_call>"}, "|"},
        {{"<tool_call> is a tag"}, "|<tool_call> is a tag"},
        {{"Call <attempt_completion> with a <result>"}, "Call |<attempt_completion> with a <result>"},
        {{"Here you are. <attempt_completion>", "<result>5 books</result></attempt_completion>"},
         "Here you are. |5 books|"},
        {{"Here you are. <attempt_completion>5 books</attempt_completion>"}, "Here you are. 5 books|"},
        {{"```xml\n<attempt_completion>\n```\n"}, "```xml\n<attempt_completion>\n```\n|"},
    };
    for (const auto& one : cases) EXPECT_EQ(Shown(one.pieces), one.expected) << one.pieces.front();
}

TEST(StreamSanitizer, HidesTheCallsOfToolsThatAreWrittenAsText) {
    // The calls of bash and read are hidden when arguments follow or the tag stands by itself, and
    // shown when words follow. In the mail, "true" is no argument, so <read> remains an element of
    // the answer. The results are trimmed, as VisibleText does it.
    const std::pair<const char*, const char*> cases[] = {
        {"One moment.\n<bash><command>ls > a</command></bash>\nDone", "One moment.\n\nDone"},
        {"<bash>\n<command>ls", ""},
        {"<bash/>Hi", "Hi"},
        {"<bash> is a shell", "<bash> is a shell"},
        {"Use <bash> here", "Use <bash> here"},
        {"Call <bash>", "Call <bash>"},
        {"Begin with `<bash><command>`, then go on", "Begin with `<bash><command>`, then go on"},
        {"One moment. <bash><command>ls</command></bash> Done", "One moment.  Done"},
        {"One moment. <tool_call>{\"name\":\"read\",\"arguments\":{}}</tool_call>", "One moment."},
        {"<tool_call><function=bash><parameter=command>ls</parameter></function></tool_call>", ""},
        {"<b>Hi</b>", "<b>Hi</b>"},
        {"<mail>\n<read>true</read>\n</mail>", "<mail>\n<read>true</read>\n</mail>"},
        {"<read></read>Hi", "Hi"}};
    for (const auto& [answer, expected] : cases) EXPECT_EQ(VisibleText(answer, {"bash", "read"}), expected);
}

TEST(StreamSanitizer, ShowsTheSameWhereverTheTextIsCut) {
    // Mixes closed reasoning, other tags, a comment, a block of code and a call, and ends in an
    // unfinished tag that Flush has to bring out. The "é" takes two bytes in UTF-8, so cuts fall
    // within a character as well.
    const std::string text =
        " <think>a <b> < c</think>\n1 < 2 <i>x</i> <thinking>y</thinking> <!-- z --> "
        "é</p>\n```\n<attempt_completion>\n```\n"
        "<attempt_completion><result>a</result></attempt_completion> <thin";
    std::string whole;
    StreamSanitizer one([&](std::string_view shown) { whole += shown; });
    one.Write(text);
    one.Flush();
    // The size of the whole text is left out, because that is the reference itself.
    for (std::size_t size = 1; size < text.size(); ++size) {
        std::string cut;
        StreamSanitizer sanitizer([&](std::string_view shown) { cut += shown; });
        // substr shortens the last piece when fewer than size bytes are left.
        for (std::size_t at = 0; at < text.size(); at += size) sanitizer.Write(std::string_view(text).substr(at, size));
        sanitizer.Flush();
        EXPECT_EQ(cut, whole) << size;
    }
}

TEST(StreamSanitizer, IsSoonThroughAnyAnswer) {
    // Each pair makes the sanitizer wait or decide over and over: lone brackets, many short
    // blocks, a thinking tag and a call that stay open, mentions without an end, and a tag
    // followed by nothing but blanks.
    const std::pair<std::string, std::string> answers[] = {{"", "<"},        {"", "<think></think>"},
                                                           {"<think>", "<"}, {"<tool_call>", "<"},
                                                           {"x", " <bash>"}, {"x <bash>", " "}};
    const std::clock_t begin = std::clock();
    for (const auto& [start, unit] : answers) {
        std::string answer = start;
        while (answer.size() < 100'000) answer += unit;
        std::string shown;
        StreamSanitizer sanitizer([&](std::string_view text) { shown += text; }, {"bash"});
        // About 25,000 pieces of 4 bytes. Searching all the pending text again with each would
        // read some 50,000 bytes on average, more than a billion in total, which the limit below
        // is there to catch.
        for (std::size_t at = 0; at < answer.size(); at += 4) sanitizer.Write(std::string_view(answer).substr(at, 4));
        sanitizer.Flush();
        // VisibleText trims its result, so the streamed text is trimmed for the comparison.
        EXPECT_EQ(base::Trim(shown), VisibleText(answer, {"bash"})) << start << unit;
    }
    // std::clock counts processor time, so waiting for other processes doesn't add to it. The
    // limit covers all the answers, both in pieces and whole.
    EXPECT_LT(std::clock() - begin, 5 * CLOCKS_PER_SEC);
}

}  // namespace
}  // namespace agents
