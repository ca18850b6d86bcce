/*
 * Runs scripts in JavaScriptCore, which is loaded when the first `JavaScript` is made. `Engine`
 * holds the library's functions and the context in which the current script's globals live. `Run`
 * prepares its helpers, evaluates the script, calls `main_handler` and turns the outcome into
 * JSON; custom nodes take the way through `RunCustom`. Failures on either way become a
 * `base::Error`, which `Run` puts into the answer. Call `Renew` between two scripts, or the second
 * one sees the globals of the first.
 */
#include "scripts/interpreters/javascript.h"

#include <JavaScriptCore/JavaScript.h>
#include <dlfcn.h>

#include <cstdlib>
#include <string>

#include "base/error.h"
#include "scripts/interpreters/custom_runtime.h"

namespace scripts {

// The functions in use. The library is loaded at run time, so that the server, which never needs it, starts faster and
// stays smaller.
struct JavaScript::Engine {
    // Throws out of the constructor of `JavaScript`, so no engine exists after a failure, and
    // whoever wants one can try again with the next job.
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

    // Members are initialised in the order of their declaration: the library, then the functions
    // found in it, then the group and the context, which are made by calling them.
    void* const library = Load();
// The type comes from the header's declaration. Each member has the name of its function, so calls
// in this struct use the pointer found at run time and need no linking with the library.
#define USE(name) decltype(::name)* const name = Find<decltype(::name)>(#name)
    USE(JSContextGroupCreate);
    USE(JSGlobalContextCreateInGroup);
    USE(JSGlobalContextRelease);
    USE(JSContextGetGlobalObject);
    USE(JSEvaluateScript);
    USE(JSObjectCallAsFunction);
    USE(JSObjectGetProperty);
    USE(JSObjectMakeFunctionWithCallback);
    USE(JSStringCreateWithUTF8CString);
    USE(JSStringGetMaximumUTF8CStringSize);
    USE(JSStringGetUTF8CString);
    USE(JSStringRelease);
    USE(JSValueCreateJSONString);
    USE(JSValueGetType);
    USE(JSValueMakeFromJSONString);
    USE(JSValueMakeNull);
    USE(JSValueMakeString);
    USE(JSValueToBoolean);
    USE(JSValueToObject);
    USE(JSValueToStringCopy);
#undef USE
    // Kept for the life of the engine; `Renew` replaces only the context within it.
    const JSContextGroupRef group = JSContextGroupCreate();
    JSGlobalContextRef context = JSGlobalContextCreateInGroup(group, nullptr);

    // These work in the current context, and throw Error for whatever the script throws.
    std::string Take(JSStringRef string) const {
        // Takes ownership and releases the string. Null is a normal input: a value without a JSON
        // form gives it.
        if (!string) return {};
        std::string text(JSStringGetMaximumUTF8CStringSize(string), '\0');
        // The size includes the final zero: "abc" writes 4 bytes, of which 3 are kept.
        const std::size_t size = JSStringGetUTF8CString(string, text.data(), text.size());
        text.resize(size > 0 ? size - 1 : 0);
        JSStringRelease(string);
        return text;
    }
    // Null means that nothing was thrown. The text has no line number, unlike what `kDescribe`
    // makes for the script's own errors.
    void Check(JSValueRef exception) const {
        if (!exception) return;
        const std::string text = Take(JSValueToStringCopy(context, exception, nullptr));
        throw base::Error(base::codes::kInternal, text.empty() ? "the script failed" : text);
    }
    // `name` is how the engine's stacks name the code.
    JSValueRef Evaluate(const char* code, const char* name, JSValueRef& exception) const {
        const JSStringRef script = JSStringCreateWithUTF8CString(code);
        const JSStringRef source = name ? JSStringCreateWithUTF8CString(name) : nullptr;
        // Lines count from 1, so a line in an error is the line of the script. `exception` is set
        // only when something is thrown, so the caller has to pass it in as null.
        const JSValueRef value = JSEvaluateScript(context, script, nullptr, source, 1, &exception);
        if (source) JSStringRelease(source);
        JSStringRelease(script);
        return value;
    }
    // For short code that isn't the script's body: a failure is thrown at once instead of being
    // handed back.
    JSValueRef Evaluate(const char* code) const {
        JSValueRef exception = nullptr;
        const JSValueRef value = Evaluate(code, nullptr, exception);
        Check(exception);
        return value;
    }
    // Values are kept in local variables without protecting them, because the engine's garbage
    // collector also searches the native stack. One stored on the heap would need JSValueProtect.
    JSObjectRef Object(JSValueRef value) const { return JSValueToObject(context, value, nullptr); }
    JSValueRef Member(JSObjectRef object, const char* name) const {
        const JSStringRef key = JSStringCreateWithUTF8CString(name);
        const JSValueRef value = JSObjectGetProperty(context, object, key, nullptr);
        JSStringRelease(key);
        return value;
    }
    JSValueRef Call(JSObjectRef function, std::initializer_list<JSValueRef> arguments) const {
        JSValueRef exception = nullptr;
        const JSValueRef value =
            JSObjectCallAsFunction(context, function, nullptr, arguments.size(), arguments.begin(), &exception);
        Check(exception);
        return value;
    }
    JSValueRef FromJson(const json::Object& object) const {
        const JSStringRef text = JSStringCreateWithUTF8CString(json::Text(object).c_str());
        const JSValueRef value = JSValueMakeFromJSONString(context, text);
        JSStringRelease(text);
        return value;
    }
};

namespace {

// Says what a script has thrown, and in which of its lines.
constexpr const char* kDescribe = R"((error) => {
    let text = "";
    try {
        text = String(error);
        if (text.includes("import call expects")) text += " Only Node.js has modules, not the built-in JavaScript.";
    } catch {}
    const line = /(?:^|@|\n)script:(\d+)/.exec(error?.stack)?.[1] ?? (error?.sourceURL === "script" && error.line);
    return (text || "the script failed") + (line ? ` (line ${line})` : "");
})";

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

// Defined here, where `Engine` is complete, as the `unique_ptr` requires.
JavaScript::JavaScript() : engine_(std::make_unique<Engine>()) {}
JavaScript::~JavaScript() = default;

// Every value taken from the old context is invalid afterwards, so call this only between runs.
void JavaScript::Renew() {
    engine_->JSGlobalContextRelease(engine_->context);
    engine_->context = engine_->JSGlobalContextCreateInGroup(engine_->group, nullptr);
}

// Reports failures in the answer instead of throwing them. `lacksHandler` is true only if looking
// up `main_handler` failed, not if the script or the handler did, because `seeks_handler` is set
// just around that one step.
Returned JavaScript::Run(const Job& job) {
    Returned returned;
    bool seeks_handler = false;
    try {
        if (job.isCustom) return RunCustom(job);
        const Engine& js = *engine_;
        // Evaluated first, before the script can change the built-ins that it uses.
        const JSObjectRef call = js.Object(js.Evaluate(kCall));
        const JSObjectRef describe = js.Object(js.Evaluate(kDescribe));
        // Always throws, so the code after each use can count on there having been no error.
        const auto fail = [&](JSValueRef thrown) {
            const JSValueRef text = js.Call(describe, {thrown});
            throw base::Error(base::codes::kInternal, js.Take(js.JSValueToStringCopy(js.context, text, nullptr)));
        };
        JSValueRef thrown = nullptr;
        // The name "script" is what `kDescribe` searches for in the stack to find the line, so
        // both must change together.
        js.Evaluate(job.code.c_str(), "script", thrown);
        if (thrown) fail(thrown);
        // Not a member of the global object when it was declared with const or let.
        seeks_handler = true;
        const JSValueRef handler = js.Evaluate("main_handler");
        seeks_handler = false;
        const JSObjectRef result = js.Object(js.Call(call, {handler, js.FromJson(job.parameters)}));
        // Read only after the call has returned, because the engine works through waiting promises
        // at the end of the outermost call.
        if (!js.JSValueToBoolean(js.context, js.Member(result, "settled")))
            throw base::Error(base::codes::kInternal, "main_handler returned a promise that nothing settles");
        const JSValueRef value = js.Member(result, "value");
        if (js.JSValueToBoolean(js.context, js.Member(result, "failed"))) fail(value);
        // Only a string can hold JSON text that the script has written itself; objects and numbers
        // already have their JSON form.
        returned.mayHoldJson = js.JSValueGetType(js.context, value) == kJSTypeString;
        JSValueRef exception = nullptr;
        // An object that holds itself makes this throw, which the check below turns into an error.
        std::string text = js.Take(js.JSValueCreateJSONString(js.context, value, 0, &exception));
        js.Check(exception);
        // A function has no JSON form, and neither has undefined.
        if (!text.empty()) returned.value = json::Parse(text);
    } catch (const base::Error& error) {
        // Drops what was noted before the failure, such as `mayHoldJson`.
        returned = {};
        returned.error = error.what();
        returned.lacksHandler = seeks_handler;
    }
    return returned;
}

// The steps have a fixed order: install the runtime, evaluate the script, call `fail` or `run`,
// then `report`. What is thrown here is caught in `Run`.
Returned JavaScript::RunCustom(const Job& job) {
    const Engine& js = *engine_;
    // A callback gets no data of its own.
    static const Engine* engine = nullptr;
    // Set anew for each run, since a lambda that becomes a C function pointer can't capture the
    // engine.
    engine = &js;
    const auto call_host = [](JSContextRef context, JSObjectRef, JSObjectRef, std::size_t, const JSValueRef arguments[],
                              JSValueRef* exception) {
        // The runtime passes exactly one argument, the request as JSON text.
        const std::string request = engine->Take(engine->JSValueToStringCopy(context, arguments[0], exception));
        const JSStringRef answer = engine->JSStringCreateWithUTF8CString(CallHost(request).c_str());
        const JSValueRef value = engine->JSValueMakeString(context, answer);
        engine->JSStringRelease(answer);
        return value;
    };
    // Made before the script runs, which could otherwise change the built-ins that it is made
    // with.
    const JSValueRef describe = js.Evaluate(kDescribe);
    const JSObjectRef host = js.JSObjectMakeFunctionWithCallback(js.context, nullptr, call_host);
    const JSObjectRef runtime =
        js.Object(js.Call(js.Object(js.Evaluate(kCustomRuntime)), {host, js.FromJson(job.parameters), describe}));
    JSValueRef exception = nullptr;
    js.Evaluate(job.code.c_str(), "script", exception);
    if (exception) js.Call(js.Object(js.Member(runtime, "fail")), {exception});
    else js.Call(js.Object(js.Member(runtime, "run")), {});
    // A call of its own, so that the promises which `run` has started are worked through before
    // `settled` is read.
    const JSValueRef report = js.Call(js.Object(js.Member(runtime, "report")), {});
    // The report is text like {"value":5} or {"error":"told"}, whose names are those of fields in
    // `Returned`.
    return json::To<Returned>(json::Parse(js.Take(js.JSValueToStringCopy(js.context, report, nullptr))));
}

}  // namespace scripts
