/*
 * Runs a script's main_handler in JavaScriptCore and converts what it returns to JSON. Engine
 * loads the library and looks up its functions once; each Run then makes its own global context,
 * so globals of one script don't reach the next. The helper kCall is evaluated before the script
 * and calls the handler, which turns plain results, promises and thrown errors into one object to
 * inspect. Failures inside Run become base::Error and end up in the result's error text.
 */
#include "scripts/javascript.h"

#include <JavaScriptCore/JavaScript.h>
#include <dlfcn.h>

#include <string>

#include "base/error.h"

namespace scripts {

// The functions in use. The library is loaded at run time, so that the server, which never needs it, starts faster and
// stays smaller.
struct JavaScript::Engine {
    static void* Load() {
        void* library = ::dlopen("libjavascriptcoregtk-4.1.so.0", RTLD_NOW | RTLD_LOCAL);
        if (!library)
            throw base::Error(base::codes::kInternal,
                              "JavaScript can't run here: install the Debian package libjavascriptcoregtk-4.1-0");
        return library;
    }
    template <class Function>
    Function* Find(const char* name) const {
        return reinterpret_cast<Function*>(::dlsym(library, name));
    }

    // Members are initialized in the order of their declaration: the library must come before the
    // functions that are looked up in it, and the group last, since creating it calls one of them.
    void* const library = Load();
// Each member has the name and type of the function it points to, so js.JSStringRelease(text)
// reads like a direct call while nothing is linked.
#define USE(name) decltype(::name)* const name = Find<decltype(::name)>(#name)
    USE(JSContextGroupCreate);
    USE(JSGlobalContextCreateInGroup);
    USE(JSGlobalContextRelease);
    USE(JSContextGetGlobalObject);
    USE(JSEvaluateScript);
    USE(JSObjectCallAsFunction);
    USE(JSObjectGetProperty);
    USE(JSObjectIsFunction);
    USE(JSStringCreateWithUTF8CString);
    USE(JSStringGetMaximumUTF8CStringSize);
    USE(JSStringGetUTF8CString);
    USE(JSStringRelease);
    USE(JSValueCreateJSONString);
    USE(JSValueGetType);
    USE(JSValueMakeFromJSONString);
    USE(JSValueMakeNull);
    USE(JSValueToBoolean);
    USE(JSValueToNumber);
    USE(JSValueToObject);
    USE(JSValueToStringCopy);
#undef USE
    // Made once and used for the contexts of all runs.
    const JSContextGroupRef group = JSContextGroupCreate();
};

namespace {

// Calls main_handler and notes what it comes to. A promise has settled, if it ever will, when the call returns: there
// are no timers.
constexpr const char* kCall = R"((handler, parameters) => {
    const call = { settled: false };
    (async () => {
        try {
            call.value = await handler(parameters, null);
        } catch (error) {
            call.failed = true;
            call.value = error;
        }
        call.settled = true;
    })();
    return call;
})";

}  // namespace

JavaScript::JavaScript() : engine_(std::make_unique<Engine>()) {}
// Defined here because the unique_ptr can delete an Engine only where that type is complete.
JavaScript::~JavaScript() = default;

Returned JavaScript::Run(const Job& job) {
    const Engine& js = *engine_;
    const JSGlobalContextRef context = js.JSGlobalContextCreateInGroup(js.group, nullptr);

    // Takes over the string and releases it, so it must not be used afterwards. The size that is
    // written includes the closing zero: "abc" gives 4, and the text is cut to 3. Null gives an
    // empty text.
    const auto take = [&](JSStringRef string) {
        if (!string) return std::string();
        std::string text(js.JSStringGetMaximumUTF8CStringSize(string), '\0');
        const std::size_t size = js.JSStringGetUTF8CString(string, text.data(), text.size());
        text.resize(size > 0 ? size - 1 : 0);
        js.JSStringRelease(string);
        return text;
    };
    // Turns a JavaScript exception into base::Error. A thrown value that can't be made into a
    // string gives an empty text, hence the fallback.
    const auto check = [&](JSValueRef exception) {
        if (!exception) return;
        const std::string text = take(js.JSValueToStringCopy(context, exception, nullptr));
        throw base::Error(base::codes::kInternal, text.empty() ? "the script failed" : text);
    };
    const auto evaluate = [&](const char* code) {
        const JSStringRef script = js.JSStringCreateWithUTF8CString(code);
        JSValueRef exception = nullptr;
        const JSValueRef value = js.JSEvaluateScript(context, script, nullptr, nullptr, 1, &exception);
        // Released before the check, which may throw.
        js.JSStringRelease(script);
        check(exception);
        return value;
    };
    // Exceptions are ignored, as it reads only the plain object that kCall has built.
    const auto member = [&](JSObjectRef object, const char* name) {
        const JSStringRef key = js.JSStringCreateWithUTF8CString(name);
        const JSValueRef value = js.JSObjectGetProperty(context, object, key, nullptr);
        js.JSStringRelease(key);
        return value;
    };
    const auto object = [&](JSValueRef value) { return js.JSValueToObject(context, value, nullptr); };

    Returned returned;
    try {
        // Taken before the script may change what it stands on.
        const JSObjectRef call = object(evaluate(kCall));
        evaluate(job.code.c_str());
        // Not a member of the global object when it was declared with const or let.
        const JSValueRef handler = evaluate("main_handler");
        const JSStringRef parameters = js.JSStringCreateWithUTF8CString(json::Text(job.parameters).c_str());
        const JSValueRef arguments[] = {handler, js.JSValueMakeFromJSONString(context, parameters)};
        js.JSStringRelease(parameters);
        JSValueRef exception = nullptr;
        const JSValueRef called = js.JSObjectCallAsFunction(context, call, nullptr, 2, arguments, &exception);
        check(exception);
        const JSObjectRef result = object(called);
        // Still false after a handler such as () => new Promise(() => {}), which would otherwise
        // look like one that returned undefined.
        if (!js.JSValueToBoolean(context, member(result, "settled")))
            throw base::Error(base::codes::kInternal, "main_handler returned a promise that nothing settles");
        const JSValueRef value = member(result, "value");
        // kCall sets this member only after an error; otherwise it is undefined, which converts to
        // false.
        if (js.JSValueToBoolean(context, member(result, "failed"))) {
            const std::string text = take(js.JSValueToStringCopy(context, value, nullptr));
            throw base::Error(base::codes::kInternal, text.empty() ? "the script failed" : text);
        }
        switch (js.JSValueGetType(context, value)) {
            case kJSTypeNumber: returned.value = js.JSValueToNumber(context, value, nullptr); break;
            case kJSTypeBoolean: returned.value = js.JSValueToBoolean(context, value); break;
            case kJSTypeString:
                returned.value = json::Value(take(js.JSValueToStringCopy(context, value, nullptr)));
                returned.mayHoldJson = true;
                break;
            default: {
                // Objects, lists and null pass through JSON text. An object that holds itself
                // makes this throw, and the check reports it.
                const std::string text = take(js.JSValueCreateJSONString(context, value, 0, &exception));
                check(exception);
                // A function has no JSON form, and neither has undefined.
                if (!text.empty()) returned.value = json::Parse(text);
            }
        }
    } catch (const base::Error& error) {
        returned = {};
        returned.error = error.what();
    }
    // Reached after success and after a base::Error alike, when the result no longer refers to the
    // context.
    js.JSGlobalContextRelease(context);
    return returned;
}

}  // namespace scripts
