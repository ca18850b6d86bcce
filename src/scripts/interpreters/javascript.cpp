#include "scripts/interpreters/javascript.h"

#include <JavaScriptCore/JavaScript.h>
#include <dlfcn.h>

#include <cstdlib>
#include <string>

#include "base/error.h"

namespace scripts {

// The functions in use. The library is loaded at run time, so that the server, which never needs it, starts faster and
// stays smaller.
struct JavaScript::Engine {
    static void* Load() {
#ifdef __SANITIZE_THREAD__
        // The garbage collector halts other threads with a signal, which the sanitiser may hold back for ever.
        ::setenv("JSC_useGC", "false", 1);
#endif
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

    void* const library = Load();
#define USE(name) decltype(::name)* const name = Find<decltype(::name)>(#name)
    USE(JSContextGroupCreate);
    USE(JSGlobalContextCreateInGroup);
    USE(JSGlobalContextRelease);
    USE(JSContextGetGlobalObject);
    USE(JSEvaluateScript);
    USE(JSObjectCallAsFunction);
    USE(JSObjectGetProperty);
    USE(JSStringCreateWithUTF8CString);
    USE(JSStringGetMaximumUTF8CStringSize);
    USE(JSStringGetUTF8CString);
    USE(JSStringRelease);
    USE(JSValueCreateJSONString);
    USE(JSValueGetType);
    USE(JSValueMakeFromJSONString);
    USE(JSValueMakeNull);
    USE(JSValueToBoolean);
    USE(JSValueToObject);
    USE(JSValueToStringCopy);
#undef USE
    const JSContextGroupRef group = JSContextGroupCreate();
    JSGlobalContextRef context = JSGlobalContextCreateInGroup(group, nullptr);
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

// Cutting a string may leave a lone surrogate, half of an emoji for example. In JSON that is an invalid escape, and the
// engine writes no other escape that begins with "d".
std::string WithoutLoneSurrogates(std::string text) {
    for (std::size_t at = text.find('\\'); at != std::string::npos; at = text.find('\\', at + 2))
        if (text.compare(at, 3, "\\ud") == 0) text.replace(at, 6, "\\ufffd");
    return text;
}

}  // namespace

JavaScript::JavaScript() : engine_(std::make_unique<Engine>()) {}
JavaScript::~JavaScript() = default;

void JavaScript::Renew() {
    engine_->JSGlobalContextRelease(engine_->context);
    engine_->context = engine_->JSGlobalContextCreateInGroup(engine_->group, nullptr);
}

Returned JavaScript::Run(const Job& job) {
    const Engine& js = *engine_;
    const JSGlobalContextRef context = js.context;

    const auto take = [&](JSStringRef string) {
        if (!string) return std::string();
        std::string text(js.JSStringGetMaximumUTF8CStringSize(string), '\0');
        const std::size_t size = js.JSStringGetUTF8CString(string, text.data(), text.size());
        text.resize(size > 0 ? size - 1 : 0);
        js.JSStringRelease(string);
        return text;
    };
    const auto check = [&](JSValueRef exception) {
        if (!exception) return;
        const std::string text = take(js.JSValueToStringCopy(context, exception, nullptr));
        throw base::Error(base::codes::kInternal, text.empty() ? "the script failed" : text);
    };
    const auto evaluate = [&](const char* code) {
        const JSStringRef script = js.JSStringCreateWithUTF8CString(code);
        JSValueRef exception = nullptr;
        const JSValueRef value = js.JSEvaluateScript(context, script, nullptr, nullptr, 1, &exception);
        js.JSStringRelease(script);
        check(exception);
        return value;
    };
    const auto member = [&](JSObjectRef object, const char* name) {
        const JSStringRef key = js.JSStringCreateWithUTF8CString(name);
        const JSValueRef value = js.JSObjectGetProperty(context, object, key, nullptr);
        js.JSStringRelease(key);
        return value;
    };
    const auto object = [&](JSValueRef value) { return js.JSValueToObject(context, value, nullptr); };

    Returned returned;
    bool seeks_handler = false;
    try {
        // Evaluated first, before the script can change the built-ins that it uses.
        const JSObjectRef call = object(evaluate(kCall));
        evaluate(job.code.c_str());
        // Not a member of the global object when it was declared with const or let.
        seeks_handler = true;
        const JSValueRef handler = evaluate("main_handler");
        seeks_handler = false;
        const JSStringRef parameters = js.JSStringCreateWithUTF8CString(json::Text(job.parameters).c_str());
        const JSValueRef arguments[] = {handler, js.JSValueMakeFromJSONString(context, parameters)};
        js.JSStringRelease(parameters);
        JSValueRef exception = nullptr;
        const JSValueRef called = js.JSObjectCallAsFunction(context, call, nullptr, 2, arguments, &exception);
        check(exception);
        const JSObjectRef result = object(called);
        if (!js.JSValueToBoolean(context, member(result, "settled")))
            throw base::Error(base::codes::kInternal, "main_handler returned a promise that nothing settles");
        const JSValueRef value = member(result, "value");
        if (js.JSValueToBoolean(context, member(result, "failed"))) check(value);
        returned.mayHoldJson = js.JSValueGetType(context, value) == kJSTypeString;
        std::string text = take(js.JSValueCreateJSONString(context, value, 0, &exception));
        check(exception);
        // A function has no JSON form, and neither has undefined.
        if (!text.empty()) returned.value = json::Parse(WithoutLoneSurrogates(std::move(text)));
    } catch (const base::Error& error) {
        returned = {};
        returned.error = error.what();
        returned.lacksHandler = seeks_handler;
    }
    return returned;
}

}  // namespace scripts
