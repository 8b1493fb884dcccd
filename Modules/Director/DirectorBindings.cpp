#include "Modules/Director/PlayableDirector.h"
#include "Runtime/GameCode/ComponentQuery.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingWrappers.h"

#include <algorithm>

// Which objects of the scene the outputs of a director's graph get.

const DirectorGenericBinding* PlayableDirector::FindBinding(const Object* key) const
{
    const DirectorGenericBinding* found =
        std::find_if(m_SceneBindings.begin(), m_SceneBindings.end(),
                     [key = PPtr<Object>(key)](const DirectorGenericBinding& binding) { return binding.key == key; });
    return found == m_SceneBindings.end() ? nullptr : found;
}

/// Adds a binding from an old file, while objects are still being loaded.
void PlayableDirector::AddBindingIfMissing(const DirectorGenericBinding& added)
{
    for (DirectorGenericBinding& binding : m_SceneBindings)
        if (binding.key == added.key)
        {
            if (binding.value.IsNull())
                binding.value = added.value;
            return;
        }
    m_SceneBindings.push_back(added);
}

Object* PlayableDirector::GetGenericBinding(const Object* key) const
{
    const DirectorGenericBinding* binding = key ? FindBinding(key) : nullptr;
    return binding ? static_cast<Object*>(binding->value) : nullptr;
}

void PlayableDirector::ClearGenericBinding(const Object* key)
{
    if (const DirectorGenericBinding* binding = FindBinding(key))
        m_SceneBindings.erase(binding);
}

void PlayableDirector::SetGenericBinding(PPtr<Object> key, PPtr<Object> value, ScriptingExceptionPtr* exception)
{
    const Object* keyObject = key;
    if (!keyObject)
        return;
    value = PPtr<Object>(static_cast<Object*>(value)); // an object that doesn't exist counts as null
    if (const DirectorGenericBinding* binding = FindBinding(keyObject))
        const_cast<DirectorGenericBinding*>(binding)->value = value;
    else
        m_SceneBindings.push_back({key, value});
    if (const PlayableGraph* graph = GetGraph())
        BindOutputs(*graph, keyObject, exception);
}

void PlayableDirector::RebindPlayableGraphOutputs(ScriptingExceptionPtr* exception)
{
    if (const PlayableGraph* graph = GetGraph())
        BindOutputs(*graph, nullptr, exception);
}

/// Binds the outputs that refer to the key, or all outputs without a key. It ends with the first exception.
void PlayableDirector::BindOutputs(const PlayableGraph& graph, const Object* key, ScriptingExceptionPtr* exception)
{
    const PlayableGraphWalk walk;
    graph.ForEachOutput(
        [&](PlayableOutput& output)
        {
            const Object* reference = output.GetReferenceObject();
            if (reference && (!key || reference == key) && !*exception)
                BindOutput(output, *reference, exception);
        });
}

static bool ImplementsReceiver(ScriptingObjectPtr object)
{
    return object && scripting_class_is_subclass_of(scripting_object_get_class(object),
                                                    GetCoreScriptingClasses().INotificationReceiver);
}

/// The output's target, and those who hear its notifications: all that can of the bound game object.
void PlayableDirector::BindOutput(PlayableOutput& output, const Object& key, ScriptingExceptionPtr* exception)
{
    Object* bound = GetGenericBinding(&key);
    output.BindTarget(bound);
    if (FindBinding(&key))
        output.ClearNotificationReceivers();
    if (!bound)
        return;

    const GameObject* gameObject = dynamic_object_cast<GameObject>(bound);
    if (const Component* component = dynamic_object_cast<Component>(bound))
        gameObject = component->GetGameObjectPtr();
    if (!gameObject)
    {
        if (const ScriptingObjectPtr wrapper = GetOrCreateScriptingWrapper(bound); ImplementsReceiver(wrapper))
            output.AddNotificationReceiver(wrapper);
        return;
    }
    const ScriptingObjectPtr type = scripting_class_get_object(GetCoreScriptingClasses().INotificationReceiver);
    const ComponentQuery query{.gameObject = *gameObject, .searchType = type, .arrayOfSearchType = false};
    const ScriptingObjectPtr result = query.Execute(exception);
    if (*exception)
        return;
    if (!result)
    {
        *exception = CreateNullReferenceExceptionFormat("(null)");
        return;
    }
    const auto receivers = reinterpret_cast<ScriptingArrayPtr>(result);
    for (uint32_t i = 0; i < GetScriptingArrayLength(receivers); ++i)
        output.AddNotificationReceiver(GetScriptingArrayElement(receivers, i));
}
