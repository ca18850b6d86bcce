/*
 * Checks how expressions are resolved against a small run that the fixture builds before each
 * test. Most cases go through `Parsed`, which reads a text as the third pass of the node "me"
 * would. The tables pair an expression with the text expected of it, and cover paths, patterns,
 * variables, missing values and failed passes. Further tests look at the escaping by place, at the
 * split between reading and filling, at offsets of local times, and at which part of a filled text
 * its author wrote.
 */
#include "engine/parameters/parameters.h"

#include "engine/test_run.h"

namespace engine {
namespace {

class Parameters : public TestRun {
protected:
    // A source, a node on a cycle that ran three times, one that two of these passes reached, one that never ran, and
    // the node whose expressions are read.
    Parameters() {
        // The settings of "me" have one of each kind: a text, plain values, an object, and a list
        // whose elements nest further. Its id is also what `{{node_id()}}` gives, hence the "me"
        // in the expected results.
        Begin(R"([{"instId":"a-1","name":"Source","template":"do-nothing","connections":["loop"],
                   "parameters":{"url":"http://x","deep":{"n":[1,2]}}},
                  {"instId":"loop","template":"do-nothing","connections":["loop","some"]},
                  {"instId":"some","template":"do-nothing","connections":["me"]},
                  {"instId":"idle","template":"do-nothing"},
                  {"instId":"ai","template":"model"},
                  {"instId":"count","template":"do-nothing","connections":["count"]},
                  {"instId":"me","name":"It's me","template":"do-nothing","parameters":{
                      "text":"{{a-1.output.0.text}}","plain":"as it is","number":7,"none":[],"object":{"t":"{{node_id()}}"},
                      "list":["{{node_id()}}","x",5,{"t":"<{{node_id()}}>","n":1,"in":{"t":"{{node_id()}}"}},["{{node_id()}}"]],
                      "password":"{{var.env.KEY}}"}}])");
        Ran("a-1", 0,
            R"({"text":"it's {{var.env.KEY}}","half":1.50,"big":1e3,"huge":1e25,"tiny":1.5e-9,"id":9007199254740993,
                          "yes":true,"nothing":null,"Price ":7,"姓名":"李","Grundfläche":55,"Grüße":9,"金额（万元）":4,"金额（元）":5,"Preis alt":6,"Preis":5,"Preis (€) ":7,"Gro\u0308\u00dfe ":180,"list":[{"k":"v"},[]],"quote":"a\"b\\c\nd","Output":["x","y","z"]})");
        // The three outputs of the model are bare JSON, JSON in a block of Markdown code, and a
        // plain sentence, in which no path finds anything.
        Ran("ai", 0, R"({"content":"{\"topic\":\"refund\",\"parts\":[1,2]}","reason":"{\"a\":1}"})");
        Ran("ai", 1, R"({"content":"```json\n{\"topic\": \"price\"}\n```"})");
        Ran("ai", 2, R"({"content":"No idea."})");
        // The number 1 is the place of "loop" in the definition, counted from 0.
        for (const char* output : {"10", "11", "12"}) Ran("loop", run_->NextIndex(1), output);
        Ran("count", 0, "1");
        // A failure behind a success: counted from the start it is an element of its own, while
        // counting from the end passes over it.
        Ran("count", 1, "null").status = runs::Status::Error;
        Ran("some", 0, "\"first\"");
        // Index 1 is left out on purpose. The outputs close this gap, so `some.output.1` is
        // "third".
        Ran("some", 2, "\"third\"");
        // Index 2 makes this the third pass, which is why `Output.*` finds "z" in ["x","y","z"].
        me_ = &Ran("me", 2);
        run_->SetVariable({.variableName = "count", .variableValue = "3"});
        // The second name has a dot, to show that a variable of the environment is looked up by
        // all that follows its prefix.
        for (const char* key : {"KEY", "KEY.more"})
            environment_.AddEnvVariable({.project = "p", .key = key, .value = std::string("secret of ") + key});
    }
    std::string Parsed(std::string_view text) { return GetParsedParameters(workflows::ParseTemplate(text), At(*me_)); }

    const runs::Instance* me_ = nullptr;
};

// Some cases worth tracing: `loop.output.-5` asks for more than the three passes there are and
// stops at the first, 10. In `list.-2.k` the list has two elements, so -2 is the first, and its
// `k` is "v". `Preis*` gives 6, because "Preis alt" is the first name that fits, while `Preis *`
// is just how "Preis (€) " is written with a star for its signs, and gives 7. `a-1.output.0.-1`
// gives nothing, as an object has no places to count.
TEST_F(Parameters, ExpressionsReadTheRun) {
    const struct {
        std::string_view expression;
        std::string_view value;
    } cases[] = {
        {"execution_uid()", "42"},
        {" execution_uid() ", "42"},
        {"node_id()", "me"},
        {"node_name()", "It's me"},
        {"var.local.count", "3"},
        {"var.local.count.more", "3"},
        {"var.local.absent", ""},
        {"var.env.KEY", "secret of KEY"},
        {"var.env.KEY.more", "secret of KEY.more"},
        {"var.env.absent", ""},
        {"a-1.output.0.text", "it's {{var.env.KEY}}"},  // what comes from outside is never an expression
        {"a-1.output.0.half", "1.5"},
        {"a-1.output.0.big", "1000"},
        {"a-1.output.0.huge", "10000000000000000905969664"},
        {"a-1.output.0.tiny", "0.0000000015"},
        {"a-1.output.0.id", "9007199254740993"},
        {"a-1.output.0.yes", "true"},
        {"a-1.output.0.nothing", ""},
        {"a-1.output.0.Text", ""},
        {" a-1.output.0.half\n", "1.5"},
        {" var.env.KEY ", "secret of KEY"},
        {"a-1.output.0.Price ", "7"},  // as the heading of a column is written
        {"a-1.output.0.姓名", "李"},
        {"a-1.output.0.Größe", "180"},  // written on a Mac
        {"a-1.output.0.Gro*e", "180"},
        {"a-1.output.0.Gr*e", "9"},  // as it was picked once, and not "Grundfläche"
        {"a-1.output.0.Preis *", "7"},
        {"a-1.output.0.Preis*", "6"},    // the first one that fits
        {"a-1.output.0.金额*元*", "5"},  // "金额（元）", and not the one before it
        {"a-1.output.0.text.more", ""},
        {"a-1.output.0.list", R"([{"k":"v"},[]])"},
        {"a-1.output.0.list.#", "2"},
        {"a-1.output.0.list.-2.k", "v"},
        {"a-1.output.0.list.1.0", ""},
        {"a-1.output.0.list.1.-1", ""},
        {"a-1.output.0.li*", R"([{"k":"v"},[]])"},
        {"a-1.output.0.Output.*", "z"},  // the third pass of the node itself
        {"a-1.output.0.-1", ""},
        {"a-1.output.1", ""},
        {"a-1.out*.0.half", "1.5"},
        {"a*.name", "Source"},
        {"a-1.parameters.deep.n.-1", "2"},
        {"a-1.parameters.deep", R"({"n":[1,2]})"},
        {"a-1.status", "done"},
        {"a-1.template", "do-nothing"},
        {"a-1.status.0", ""},
        {"a-1.nothing", ""},
        {"loop.output", "[10,11,12]"},
        {"loop.output.#", "3"},
        {"loop.output.0", "10"},
        {"loop.output.-1", "12"},
        {"loop.output.-5", "10"},
        {"loop.output.3", ""},
        {"loop.index", "2"},
        {"count.output", "[1,null]"},
        {"count.output.1", ""},
        {"count.output.-1", "1"},  // a failure gives nothing, so a counter goes on
        {"some.output", R"(["first","third"])"},
        {"some.output.1", "third"},
        {"some.output.-1", "third"},
        {"some",
         R"({"parameters":{},"output":["first","third"],"startAt":"","endAt":"","error":"","status":"done","index":2,)"
         R"("loopIndex":0,"template":"do-nothing","name":"","cost":0})"},
        {"ai.output.0.content.topic", "refund"},
        {"ai.output.0.content.parts.-1", "2"},
        {"ai.output.0.content", R"({"topic":"refund","parts":[1,2]})"},
        {"ai.output.1.content.topic", "price"},
        {"ai.output.2.content.topic", ""},
        {"ai.output.0.reason.a", ""},  // only what the model has said
        {"idle.status", ""},
        {"nowhere.output.0", ""},
        {"", ""},
        {".", ""},
    };
    for (const auto& [expression, value] : cases)
        EXPECT_EQ(Parsed("{{" + std::string(expression) + "}}"), value) << expression;
}

// Null is there and gives an empty text, but a member of null is missing. In the last case the
// mark lands in JSON: within quotation marks it is put in bare, and outside of them it gets its
// own, so the result still parses.
TEST_F(Parameters, AMarkStandsForWhatIsMissingAndNotForWhatIsEmpty) {
    const struct {
        std::string_view text;
        std::string_view value;
    } cases[] = {
        {"{{a-1.output.0.nothing}}", ""},
        {"{{a-1.output.0.text}}", "it's {{var.env.KEY}}"},
        {"{{a-1.output.0.absent}}", "?"},
        {"{{a-1.output.0.nothing.more}}", "?"},
        {"{{a-1.output.1}}", "?"},
        {"{{a-1.nothing}}", "?"},
        {"{{a-1.nothing.more}}", "?"},
        {"{{var.local.absent}}", "?"},
        {"{{var.env.absent}}", "?"},
        {"{{idle.output.0}}", "?"},
        {"{{nowhere.output.0}}", "?"},
        {R"({"a": "{{a-1.output.0.absent}}", "b": {{a-1.output.0.absent}}})", R"({"a": "?", "b": "?"})"},
    };
    Scope scope = At(*me_);
    // Only this scope has a mark. `Parsed` uses the default, where a missing value and null look
    // the same.
    scope.missing = "?";
    for (const auto& [text, value] : cases)
        EXPECT_EQ(GetParsedParameters(workflows::ParseTemplate(text), scope), value) << text;
}

TEST_F(Parameters, ATextHoldsTheValuesOfItsExpressions) {
    EXPECT_EQ(Parsed("plain"), "plain");
    // The same value three times: alone and between single quotes it stays as it is, and within a
    // JSON string, further down, its quotation mark, backslash and line break are escaped.
    EXPECT_EQ(Parsed("{{a-1.output.0.quote}}"), "a\"b\\c\nd");
    EXPECT_EQ(Parsed("'{{a-1.output.0.quote}}'"), "'a\"b\\c\nd'");
    EXPECT_EQ(Parsed("{{node_name()}}{{node_id()}}"), "It's meme");
    // Empty braces vanish. Those around "ä" are no expression and stay, and the expression behind
    // them is still resolved.
    EXPECT_EQ(Parsed("a{{}}b"), "ab");
    EXPECT_EQ(Parsed("{{ä}} {{node_id()}}"), "{{ä}} me");
    EXPECT_EQ(Parsed(R"({"n": "{{a-1.output.0.quote}}", "l": {{a-1.output.0.list}}})"),
              R"({"n": "a\"b\\c\nd", "l": [{"k":"v"},[]]})");
}

TEST_F(Parameters, AreFilledWithWhatTheRunHeldWhenTheyWereRead) {
    const auto fill = ParseAppParameters(At(*me_));
    // Entry 0 is the pass of "a-1" that the text reads. Changing it between the two steps shows
    // that the function holds copies and doesn't go back to the run.
    run_->At(0).output = "another";
    EXPECT_EQ(fill().at("text"), "it's {{var.env.KEY}}");
}

TEST_F(Parameters, OnlyTextsAndListsAreResolved) {
    // A second round shows that filling, which moves its values away, has left the node's
    // definition intact.
    for (int pass = 0; pass < 2; ++pass)
        EXPECT_EQ(json::Text(ParseAppParameters(At(*me_))()),
                  R"({"text":"it's {{var.env.KEY}}","plain":"as it is","number":7,"none":null,)"
                  R"("object":{"t":"{{node_id()}}"},)"
                  R"("list":["me","x",5,{"t":"<me>","n":1,"in":{"t":"{{node_id()}}"}},["{{node_id()}}"]],)"
                  R"("password":"secret of KEY"})");
}

// Each text is read with and without offsets. In Berlin, July has +02:00 and early March +01:00,
// so the offset must follow the date in the value and not the present one.
TEST_F(Parameters, LocalTimesGetTheirOffsetsWhereMomentsAreWanted) {
    setenv("TZ", "Europe/Berlin", 1);
    // The C library takes over a changed TZ for certain only after this call.
    tzset();
    Begin(R"([{"instId":"clock","template":"clock"},{"instId":"votes","template":"votes"}])");
    // Here the whole output is the time, with no member to name, while "votes" has its times in a
    // list.
    Ran("clock", 0, R"("2026-07-02 09:05:07")");
    runs::Instance& votes =
        Ran("votes", 0, R"({"at":"2026-03-02 09:05:07","list":[{"at":"2026-03-02 09:05:07"},{"at":""}]})");
    // The end is set by hand to have a known moment; the start is left unset, and an unset time
    // must give an empty text and no offset.
    votes.endAt = base::TimeFromText("2026-03-02 09:05:08.250");
    const struct {
        std::string_view text, plain, with_offsets;
    } cases[] = {
        {"{{clock.output.0}}", "2026-07-02 09:05:07", "2026-07-02T09:05:07.000+02:00"},
        {"{{votes.output.-1.list.0.at}}", "2026-03-02 09:05:07", "2026-03-02T09:05:07.000+01:00"},
        {"{{votes.output.0.list}}", R"([{"at":"2026-03-02 09:05:07"},{"at":""}])",
         R"([{"at":"2026-03-02T09:05:07.000+01:00"},{"at":""}])"},
        {"{{votes.output.0.at}}", "2026-03-02 09:05:07", "2026-03-02 09:05:07"},  // not said to be one
        {"{{votes.endAt}}", "2026-03-02 09:05:08.250", "2026-03-02T09:05:08.250+01:00"},
        {"{{votes.startAt}}", "", ""},
    };
    Scope scope = At(votes);
    for (const auto& [text, plain, with_offsets] : cases) {
        scope.withOffsets = false;
        EXPECT_EQ(GetParsedParameters(workflows::ParseTemplate(text), scope), plain);
        scope.withOffsets = true;
        EXPECT_EQ(GetParsedParameters(workflows::ParseTemplate(text), scope), with_offsets);
    }
    unsetenv("TZ");
    // The zone holds for the whole process, so tests that run later would otherwise see it.
    tzset();
}

// The second of each pair is what stands before the first value from the run. "text" begins with
// such a value and so has an empty beginning. The password comes from the environment, which
// counts as the author's own, so its beginning is the whole text.
TEST_F(Parameters, FileNamesTellWhatTheirAuthorHasWrittenOut) {
    using Names = std::vector<std::pair<std::string, std::string>>;  // each with its beginning
    const std::pair<std::string_view, Names> cases[] = {
        {"plain", {{"as it is", "as it is"}}},
        {"text", {{"it's {{var.env.KEY}}", ""}}},
        {"password", {{"secret of KEY", "secret of KEY"}}},  // people keep it in the project
        {"none", {}},
        {"absent", {}},
    };
    for (const auto& [key, expected] : cases) {
        Names names;
        for (const FilledText& name : FilledTextsOf(key, At(*me_)))
            names.emplace_back(name.text, std::string(name.Beginning()));
        EXPECT_EQ(names, expected) << key;
    }
    // Counted from 0, the value covers places 2 to 4: the "x", the line break and the blank. It
    // therefore reaches into the second line and ends right where "b" begins, so that line has no
    // beginning of its own. The line break at the end makes a third part, which is empty and has
    // no elements.
    const FilledText lines{.text = "a/x\n b/[1]\n", .values = {{2, 5}}};
    const std::vector<FilledText> parts = lines.Split('\n');
    // Stops the test here if the number is wrong, as the lines below would read past the end.
    ASSERT_EQ(parts.size(), 3U);
    EXPECT_EQ(parts[0].Beginning(), "a/");
    EXPECT_EQ(parts[1].Beginning(), "");  // the value ends where it begins
    EXPECT_EQ(parts[1].text, "b/[1]");
    EXPECT_TRUE(parts[2].Elements().empty());
}

}  // namespace
}  // namespace engine
