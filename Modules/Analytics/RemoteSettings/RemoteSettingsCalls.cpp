#include "Modules/Analytics/AnalyticsScriptingClasses.h"
#include "Modules/Analytics/Session/AnalyticsCalls.h"
#include "Modules/Analytics/Session/AnalyticsService.h"
#include "Runtime/Export/InternalCalls.h"

// The view of the class RemoteSettings is the service's, which ends before the last script: then there is nothing in
// it.

namespace
{
using View = RemoteConfigSettings;
using Map = const RemoteConfigValueMap*;
using Array = const dynamic_array<RemoteConfigValue>*;

View& GetGlobalRemoteSettings()
{
    static View& s_Nothing = *new View("");
    AnalyticsService* const service = GetAnalyticsService();
    return service ? service->GetRemoteSettings() : s_Nothing;
}

int32_t GetInt(const View& view, const core::string& key, int32_t defaultValue)
{
    return int32_t(view.GetNumber(key, defaultValue));
}
int64_t GetLong(const View& view, const core::string& key, int64_t defaultValue)
{
    return view.GetNumber(key, defaultValue);
}
float GetFloat(const View& view, const core::string& key, float defaultValue)
{
    return float(view.GetFloat(key, defaultValue));
}
core::string GetString(const View& view, const core::string& key, const core::string& defaultValue)
{
    return view.GetString(key, defaultValue);
}
bool GetBool(const View& view, const core::string& key, bool defaultValue)
{
    return view.GetNumber(key, defaultValue) != 0;
}
ScriptingObjectPtr GetAsScriptingObject(const View& view, ScriptingObjectPtr type, ScriptingObjectPtr defaultValue,
                                        const core::string& key)
{
    return view.GetAsScriptingObject(scripting_class_from_system_type(type), defaultValue, key);
}
void ForceUpdate(const View&)
{
    if (AnalyticsService* const service = GetAnalyticsService())
        service->RequestConfigRefresh();
}

/// One call for each of the two classes.
template <auto kRead, class Signature>
struct BothCalls;
template <auto kRead, class Result, class FirstArgument, class... Arguments>
struct BothCalls<kRead, Result (*)(FirstArgument, Arguments...)>
{
    static Result OfClass(Arguments... arguments)
    {
        return std::invoke(kRead, GetGlobalRemoteSettings(), arguments...);
    }
    static Result OfObject(NativeReceiver<View> self, Arguments... arguments)
    {
        return std::invoke(kRead, *self, arguments...);
    }
};

template <auto kRead>
void BindRead(const char* name)
{
    using Calls = BothCalls<kRead, decltype(InternalCallDetail::SignatureOf(kRead))>;
    const auto inClass = [&](const char* className) { return core::string(className) + name; };
    BindInternalCall<&Calls::OfClass>(inClass("QuarnEngine.RemoteSettings::").c_str());
    BindInternalCall<&Calls::OfObject>(inClass("QuarnEngine.RemoteConfigSettings::").c_str());
}

/// Reads an element of an array. Beyond its end there is nothing.
const RemoteConfigValue& GetElement(Array array, int64_t index)
{
    static const RemoteConfigValue kNothing;
    return array && uint64_t(index) < array->size() ? (*array)[index] : kNothing;
}
} // namespace

// --- What lies in a view. Scripts hold its lock meanwhile. ---

#define HELPER "QuarnEngine.RemoteConfigSettingsHelper::"

static ScriptingArrayPtr GetSafeMapTypes(Map map)
{
    const auto kinds = map ? map->GetKinds() : dynamic_array<RemoteConfigValueKind>();
    return StructArrayToScripting(kinds.data(), kinds.size(),
                                  GetAnalyticsModuleScriptingClasses().RemoteConfigSettingsHelper_Tag);
}

static Array GetSafeArrayArray(Array array, int64_t index)
{
    const RemoteConfigValue& element = GetElement(array, index);
    return element.IsArray() ? &element.elements : nullptr;
}

static Map GetSafeArrayMap(Array array, int64_t index)
{
    const RemoteConfigValue& element = GetElement(array, index);
    return element.IsMap() ? &element.members : nullptr;
}

static int64_t GetSafeNumberArray(Array array, int64_t index)
{
    const RemoteConfigValue& element = GetElement(array, index);
    return element.IsNumber() ? element.GetNumber() : 0;
}

static float GetSafeArrayFloat(Array array, int64_t index)
{
    const RemoteConfigValue& element = GetElement(array, index);
    return element.kind == RemoteConfigValueKind::kDouble ? float(element.real) : 0;
}

static bool GetSafeArrayBool(Array array, int64_t index)
{
    const RemoteConfigValue& element = GetElement(array, index);
    return element.kind == RemoteConfigValueKind::kBool && element.truth;
}

static const char* GetSafeArrayStringValue(Array array, int64_t index)
{
    const RemoteConfigValue& element = GetElement(array, index);
    return element.kind == RemoteConfigValueKind::kString ? element.text.c_str()
           : array && uint64_t(index) < array->size()     ? ""
                                                          : nullptr;
}

static void BindRemoteConfigSettingsHelper()
{
    BindInternalCall(HELPER "GetSafeMap",
                     [](Map map, const core::string& key) { return map ? map->GetSafeMap(key) : nullptr; });
    BindInternalCall(HELPER "GetSafeMapKeys",
                     [](Map map) { return map ? map->GetKeys() : dynamic_array<core::string>(); });
    BindInternalCall<&GetSafeMapTypes>(HELPER "GetSafeMapTypes");
    BindInternalCall(HELPER "GetSafeNumber", [](Map map, const core::string& key, int64_t defaultValue)
                     { return map ? map->GetSafeNumber(key, defaultValue) : defaultValue; });
    BindInternalCall(HELPER "GetSafeFloat", [](Map map, const core::string& key, float defaultValue)
                     { return map ? float(map->GetSafeFloat(key, defaultValue)) : defaultValue; });
    BindInternalCall(HELPER "GetSafeBool", [](Map map, const core::string& key, bool defaultValue)
                     { return map ? map->GetSafeBool(key, defaultValue) : defaultValue; });
    BindInternalCall(HELPER "GetSafeStringValue", [](Map map, const core::string& key, const core::string& defaultValue)
                     { return map ? map->GetSafeStringValue(key, defaultValue) : defaultValue; });
    BindInternalCall(HELPER "GetSafeArray",
                     [](Map map, const core::string& key) { return map ? map->GetSafeArray(key) : nullptr; });

    BindInternalCall(HELPER "GetSafeArraySize", [](Array array) { return array ? int64_t(array->size()) : 0; });
    BindInternalCall<&GetSafeArrayArray>(HELPER "GetSafeArrayArray");
    BindInternalCall<&GetSafeArrayMap>(HELPER "GetSafeArrayMap");
    BindInternalCall(HELPER "GetSafeArrayType",
                     [](Array array, int64_t index) { return int32_t(GetElement(array, index).kind); });
    BindInternalCall<&GetSafeNumberArray>(HELPER "GetSafeNumberArray");
    BindInternalCall<&GetSafeArrayFloat>(HELPER "GetSafeArrayFloat");
    BindInternalCall<&GetSafeArrayBool>(HELPER "GetSafeArrayBool");
    BindInternalCall<&GetSafeArrayStringValue>(HELPER "GetSafeArrayStringValue");
}

// --- The views ---

#define SETTINGS "QuarnEngine.RemoteConfigSettings::"

static View* Create(ScriptingObjectPtr self, const core::string& key)
{
    View* const view = new View(key, self);
    if (AnalyticsService* const service = GetAnalyticsService())
        view->Attach(service->GetRemoteConfigStore());
    return view;
}

static bool QueueConfig(const core::string& name, ScriptingObjectPtr parameters, int32_t version,
                        const core::string& prefix)
{
    AnalyticsService* const service = GetAnalyticsService();
    return service && service->QueueConfigEvent(name, parameters, uint32_t(version), prefix);
}

static bool SendDeviceInfoInConfigRequest()
{
    AnalyticsService* const service = GetAnalyticsService();
    return service && service->SendDeviceInfoInConfigRequest();
}

static void AddSessionTag(const core::string& tag)
{
    if (AnalyticsService* const service = GetAnalyticsService())
        service->AddSessionTag(tag);
}

void BindRemoteSettings()
{
    BindRead<&ForceUpdate>("ForceUpdate");
    BindRead<&View::WasLastUpdatedFromServer>("WasLastUpdatedFromServer");
    BindRead<&GetInt>("GetInt");
    BindRead<&GetLong>("GetLong");
    BindRead<&GetFloat>("GetFloat");
    BindRead<&GetString>("GetString");
    BindRead<&GetBool>("GetBool");
    BindRead<&View::HasKey>("HasKey");
    BindRead<&View::GetCount>("GetCount");
    BindRead<&View::GetKeys>("GetKeys");
    BindRead<&GetAsScriptingObject>("GetAsScriptingObject");
    BindRead<&View::UseSafeLock>("UseSafeLock");
    BindRead<&View::ReleaseSafeLock>("ReleaseSafeLock");
    BindRead<&View::GetSafeTopMap>("GetSafeTopMap");

    BindInternalCall<&Create>(SETTINGS "Internal_Create");
    BindInternalCall(SETTINGS "Internal_Destroy", [](View* view) { delete view; });
    BindInternalCall<&QueueConfig>(SETTINGS "QueueConfig");
    BindInternalCall<&SendDeviceInfoInConfigRequest>(SETTINGS "SendDeviceInfoInConfigRequest");
    BindInternalCall<&AddSessionTag>(SETTINGS "AddSessionTag");
    BindRemoteConfigSettingsHelper();
}
