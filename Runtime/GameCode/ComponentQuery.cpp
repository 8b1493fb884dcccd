/*
 * Finds components for scripts and returns their wrappers. Execute turns the System.Type into a
 * class, builds a ComponentMatcher for it and lets a ComponentWalk visit one game object, its
 * descendants or its ancestors; the walk gathers plain pointers, and wrappers are made once it has
 * ended. ComponentQueryFastPath skips the walk for engine classes, and GetComponentByName starts
 * from a name in place of a type.
 */
#include "Runtime/GameCode/ComponentQuery.h"

#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Mono/MonoScriptManager.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

namespace
{
/// Whether a component is of a class that a script names.
class ComponentMatcher
{
public:
    explicit ComponentMatcher(ScriptingClassPtr wanted)
        : m_Class(wanted)
        , m_NativeType(GetNativeTypeBoundToClass(wanted))
        , m_IsInterface(!m_NativeType && scripting_class_is_interface(wanted))
    {
    }

    // An engine class is settled by native type alone. Otherwise scripts are compared by their
    // script class, and engine components count only when an interface is wanted, through the
    // class bound to their native type.
    bool Matches(const Component& component) const
    {
        if (m_NativeType)
            return component.IsDerivedFrom(*m_NativeType);
        const bool isScript = component.Is<MonoBehaviour>();
        if (!isScript && !m_IsInterface)
            return false;
        const ScriptingClassPtr own = isScript ? static_cast<const MonoBehaviour&>(component).GetScriptClass()
                                               : GetMonoManager()->GetClassForNativeType(component.GetType());
        if (!own)
            return false;
        return m_IsInterface ? scripting_class_is_subclass_of(own, m_Class) : scripting_class_has_parent(own, m_Class);
    }

private:
    // The order matters: m_IsInterface is initialized from m_NativeType.
    ScriptingClassPtr m_Class;
    const NativeTypeRecord* m_NativeType;
    bool m_IsInterface;
};

/// Visits game objects in the order of the query, until enough is found.
struct ComponentWalk
{
    const ComponentQuery& query;
    ComponentMatcher matcher;
    dynamic_array<Component*> found{kMemTempAlloc};
    bool metUnfinishedScene = false;

    // A query for all results never stops early, not even at a child that is not loaded.
    bool IsDone() const { return query.singleResult && (!found.empty() || metUnfinishedScene); }

    void Take(const GameObject& gameObject)
    {
        for (size_t i = 0; i < gameObject.GetComponentCount() && !IsDone(); ++i)
            if (Component& component = gameObject.GetComponentPtrAtIndex(i); matcher.Matches(component))
                found.push_back(&component);
    }

    // The game object itself is searched even when it is off; AddChildren filters only what lies
    // below it.
    void GoDown(const GameObject& gameObject)
    {
        // The next one last: hierarchies may be deeper than the stack. Null stands for a child that is not loaded yet.
        dynamic_array<const GameObject*> waiting(kMemTempAlloc);
        waiting.push_back(&gameObject);
        while (!waiting.empty() && !IsDone())
        {
            const GameObject* next = waiting.back();
            waiting.pop_back();
            if (next)
            {
                Take(*next);
                AddChildren(*next, waiting);
            }
            // Set when the gap is reached, not when it is pushed: a single query that finds its
            // component earlier ends without an exception.
            metUnfinishedScene |= !next;
        }
    }

    /// Adds no child behind one that is not loaded yet.
    void AddChildren(const GameObject& gameObject, dynamic_array<const GameObject*>& waiting) const
    {
        const size_t first = waiting.size();
        const Transform* transform = gameObject.GetTransform();
        if (!transform)
            return;
        for (const Transform& childTransform : transform->GetChildren())
        {
            const GameObject* child = childTransform.GetGameObjectPtr();
            // The child's own switch is enough, since nothing below a child that is passed by gets
            // visited.
            if (!child || query.includeInactive || child->IsSelfActive())
                waiting.push_back(child);
            if (!child)
                break;
        }
        // Children A, B, C are taken from the back, so they are stored as C, B, A; A and what lies
        // below it come before B.
        std::reverse(waiting.begin() + first, waiting.end());
    }

    // Without includeInactive, ancestors that are off are passed by but do not end the climb, and
    // unlike in GoDown the first game object is tested, too.
    void GoUp(const GameObject* gameObject)
    {
        while (gameObject && !IsDone())
        {
            if (query.includeInactive || gameObject->IsActive())
                Take(*gameObject);
            const Transform* transform = gameObject->GetTransform();
            const Transform* parent = transform ? transform->GetParent() : nullptr;
            gameObject = parent ? parent->GetGameObjectPtr() : nullptr;
        }
    }
};
} // namespace

ScriptingObjectPtr ComponentQuery::Execute(ScriptingExceptionPtr* exception) const
{
    const ScriptingClassPtr wanted = scripting_class_from_system_type(searchType);
    if (!wanted)
    {
        *exception = CreateArgumentException("Type cannot be null.");
        return nullptr;
    }

    ComponentWalk walk{*this, ComponentMatcher(wanted)};
    // The upward flag counts only together with recursive, and without recursive the active state
    // is not looked at.
    if (!recursive)
        walk.Take(gameObject);
    else if (upward)
        walk.GoUp(&gameObject);
    else
        walk.GoDown(gameObject);
    // A query for all results still fills its array or list after this.
    if (walk.metUnfinishedScene)
        *exception = CreateInvalidOperationException("Accessing game object transform hiearchy before loading of scene "
                                                     "has completed. This is not allowed.");

    if (singleResult)
        return walk.found.empty() ? nullptr : GetOrCreateScriptingWrapper(walk.found[0]);
    const uint32_t count = uint32_t(walk.found.size());
    const ScriptingArrayPtr results =
        resultList ? ResizeScriptingList(resultList, count)
                   : scripting_array_new(arrayOfSearchType ? wanted : GetCoreScriptingClasses().Component, count);
    for (uint32_t i = 0; i < count; ++i)
        SetScriptingArrayElement(results, i, GetOrCreateScriptingWrapper(walk.found[i]));
    return resultList ? nullptr : reinterpret_cast<ScriptingObjectPtr>(results);
}

ScriptingObjectPtr ComponentQueryFastPath(const GameObject& gameObject, ScriptingObjectPtr searchType,
                                          ScriptingExceptionPtr* exception)
{
    const ScriptingClassPtr wanted = scripting_class_from_system_type(searchType);
    // A null type falls through to Execute, which raises the exception for it.
    if (const NativeTypeRecord* type = wanted ? GetNativeTypeBoundToClass(wanted) : nullptr)
        return GetOrCreateScriptingWrapper(gameObject.QueryComponentByType(*type));
    return ComponentQuery{.gameObject = gameObject, .searchType = searchType, .singleResult = true}.Execute(exception);
}

ScriptingObjectPtr GetComponentByName(const GameObject& gameObject, const core::string& typeName)
{
    // An engine component class settles the answer, even when the game object has none of it;
    // names of other engine classes go on to the scripts.
    const NativeTypeRecord* type = TypeRegistry::FindTypeByName(typeName.c_str());
    if (type && type->IsDerivedFrom(Component::GetClassType()))
        return GetOrCreateScriptingWrapper(gameObject.QueryComponentByType(*type));

    const MonoScript* script = GetMonoScriptManager().FindMonoScriptByName(typeName);
    const ScriptingClassPtr wanted = script ? script->GetClass() : nullptr;
    for (MonoBehaviour& behaviour : gameObject.GetComponents<MonoBehaviour>())
    {
        const ScriptingClassPtr own = behaviour.GetScriptClass();
        // With a known script class, components of derived classes match, too; without one only
        // the exact class name counts.
        if (own && (wanted ? scripting_class_has_parent(own, wanted) : behaviour.GetScriptClassName() == typeName))
            return GetOrCreateScriptingWrapper(&behaviour);
    }
    return nullptr;
}
