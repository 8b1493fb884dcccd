#include "Runtime/Mono/ScriptClassAttributes.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingException.h"
#include "Runtime/Profiler/ProfilerMarker.h"

namespace
{
struct Caches
{
    core::hash_map<ScriptingClassPtr, dynamic_array<ScriptingClassPtr>> requiredComponents;
    core::hash_map<ScriptingClassPtr, ScriptingClassPtr> disallowingClasses;
    core::hash_map<ScriptingClassPtr, int32_t> executionOrders;
};

Caches& GetCaches()
{
    static Caches s_Caches;
    [[maybe_unused]] static const bool s_IsCleared =
        (RegisterScriptingClassCacheCallbacks(&ClearScriptAttributeCaches, &ClearScriptAttributeCaches), true);
    return s_Caches;
}

/// How an attribute class says that it may be used.
struct AttributeUsage
{
    static constexpr int32_t kTypes = 0x41C; // classes, structs, enumerations and interfaces

    int32_t targets = -1;
    bool inherited = true;
};

template <class T>
T GetFieldValue(ScriptingObjectPtr object, ScriptingFieldPtr field)
{
    T value = {};
    if (field)
        scripting_field_get_value(object, field, &value);
    return value;
}

AttributeUsage ResolveAttributeUsage(ScriptingClassPtr attributeClass)
{
    // Core libraries differ in how they name the fields.
    static constexpr const char* kNames[][2] = {
        {"_attributeTarget", "_inherited"}, {"m_attributeTarget", "m_inherited"}, {"valid_on", "inherited"}};

    const CommonScriptingClasses& common = GetCommonScriptingClasses();
    for (; attributeClass && attributeClass != common.attribute;
         attributeClass = scripting_class_get_parent(attributeClass))
    {
        auto* attributes = scripting_custom_attrs_from_class(attributeClass);
        if (!attributes)
            continue;
        AttributeUsage usage;
        const bool hasUsage = scripting_custom_attrs_has_attr(attributes, common.attributeUsageAttribute);
        if (hasUsage)
        {
            const ScriptingObjectPtr object =
                scripting_custom_attrs_get_attr(attributes, common.attributeUsageAttribute);
            for (const auto& [targets, inherited] : kNames)
            {
                const ScriptingFieldPtr field =
                    scripting_class_get_field_from_name(common.attributeUsageAttribute, targets);
                if (!field)
                    continue;
                usage.targets = GetFieldValue<int32_t>(object, field);
                usage.inherited = GetFieldValue<bool>(
                    object, scripting_class_get_field_from_name(common.attributeUsageAttribute, inherited));
                break;
            }
        }
        scripting_custom_attrs_free(attributes);
        if (hasUsage)
            return usage;
    }
    return {};
}

/// Finds the attributes of one class, with those that it inherits.
class AttributeSearch
{
public:
    explicit AttributeSearch(ScriptingClassPtr attributeClass)
        : m_AttributeClass(attributeClass)
        , m_Usage(attributeClass ? ResolveAttributeUsage(attributeClass) : AttributeUsage{0, false})
    {
    }

    bool HasAttribute(ScriptingClassPtr scriptClass) const
    {
        return Visit(scriptClass, [](TrenoxAttributes*) {});
    }

    /// Calls `function` with every attribute object of the nearest class that carries any.
    template <class Function>
    void ForEach(ScriptingClassPtr scriptClass, Function function) const
    {
        Visit(scriptClass,
              [&](TrenoxAttributes* attributes)
              {
                  ScriptingExceptionPtr exception = nullptr;
                  const ScriptingArrayPtr objects = scripting_custom_attrs_construct(attributes, &exception);
                  if (exception)
                      return LogScriptingException(exception, 0);
                  for (uint32_t i = 0; i < GetScriptingArrayLength(objects); ++i)
                  {
                      const ScriptingObjectPtr object = GetScriptingArrayElement(objects, i);
                      if (scripting_class_has_parent(scripting_object_get_class(object), m_AttributeClass))
                          function(object);
                  }
              });
    }

private:
    template <class Function>
    bool Visit(ScriptingClassPtr scriptClass, Function function) const
    {
        if (!(m_Usage.targets & AttributeUsage::kTypes))
            return false;
        const CommonScriptingClasses& common = GetCommonScriptingClasses();
        for (; scriptClass && scriptClass != common.object && scriptClass != common.valueType;
             scriptClass = scripting_class_get_parent(scriptClass))
        {
            if (auto* attributes = scripting_custom_attrs_from_class(scriptClass))
            {
                const bool found = scripting_custom_attrs_has_attr(attributes, m_AttributeClass);
                if (found)
                    function(attributes);
                scripting_custom_attrs_free(attributes);
                if (found)
                    return true;
            }
            if (!m_Usage.inherited)
                break;
        }
        return false;
    }

    ScriptingClassPtr m_AttributeClass;
    AttributeUsage m_Usage;
};
} // namespace

void GetRequiredComponents(ScriptingClassPtr scriptClass, dynamic_array<ScriptingClassPtr>& required)
{
    static ProfilerMarker s_Marker("Scripting.GetRequiredComponents", kProfilerScripts);
    ProfilerMarker::AutoSample sample(s_Marker);

    auto& cache = GetCaches().requiredComponents;
    if (const auto cached = cache.find(scriptClass); cached != cache.end())
    {
        required = cached->second;
        return;
    }

    required.clear();
    const ScriptingClassPtr attributeClass = GetCoreScriptingClasses().RequireComponent;
    const AttributeSearch search(attributeClass);
    for (ScriptingClassPtr scanned = scriptClass; scanned; scanned = scripting_class_get_parent(scanned))
        search.ForEach(scanned,
                       [&](ScriptingObjectPtr attribute)
                       {
                           for (const char* name : {"m_Type0", "m_Type1", "m_Type2"})
                               if (const auto type = GetFieldValue<ScriptingObjectPtr>(
                                       attribute, scripting_class_get_field_from_name(attributeClass, name)))
                                   required.push_back(scripting_class_from_system_type(type));
                       });
    cache.insert(scriptClass, required);
}

ScriptingClassPtr GetParentTypeDisallowingMultipleInclusion(ScriptingClassPtr scriptClass)
{
    static ProfilerMarker s_Marker("Scripting.GetParentTypeDisallowingMultipleInclusion", kProfilerScripts);
    ProfilerMarker::AutoSample sample(s_Marker);

    const auto [entry, isNew] = GetCaches().disallowingClasses.try_emplace(scriptClass, nullptr);
    if (isNew && scriptClass)
    {
        const AttributeSearch search(GetCoreScriptingClasses().DisallowMultipleComponent);
        for (ScriptingClassPtr scanned = scriptClass; scanned; scanned = scripting_class_get_parent(scanned))
            if (search.HasAttribute(scanned))
                entry->second = scanned;
    }
    return entry->second;
}

int32_t GetDefaultExecutionOrder(ScriptingClassPtr scriptClass)
{
    static ProfilerMarker s_Marker("Scripting.GetDefaultExecutionOrder", kProfilerScripts);
    ProfilerMarker::AutoSample sample(s_Marker);

    auto& cache = GetCaches().executionOrders;
    if (const auto cached = cache.find(scriptClass); cached != cache.end())
        return cached->second;

    int32_t order = 0;
    bool isFirst = true;
    const ScriptingClassPtr attributeClass = GetCoreScriptingClasses().DefaultExecutionOrder;
    AttributeSearch(attributeClass)
        .ForEach(scriptClass,
                 [&](ScriptingObjectPtr attribute)
                 {
                     if (isFirst)
                         order = GetFieldValue<int32_t>(attribute,
                                                        scripting_class_get_field_from_name(attributeClass, "m_Order"));
                     isFirst = false;
                 });
    cache.insert(scriptClass, order);
    return order;
}

void ClearScriptAttributeCaches()
{
    GetCaches() = {};
}
