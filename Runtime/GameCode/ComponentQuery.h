#pragma once

#include "Runtime/Mono/ScriptingException.h"

class GameObject;

/// How scripts look for components: by an engine class, a script class or an interface, on one game object or up or
/// down from it.
///
///     ComponentQuery query{.gameObject = door, .searchType = type, .recursive = true};
///     ScriptingObjectPtr array = query.Execute(&exception);
///
/// Main thread only.
struct ComponentQuery
{
    const GameObject& gameObject;
    ScriptingObjectPtr searchType;           ///< a System.Type
    ScriptingObjectPtr resultList = nullptr; ///< a script's list that takes all results, in place of a new array
    bool singleResult = false;               ///< only the first
    bool recursive = false; ///< the children's, too, parents first; children that are off are passed by
    bool upward = false;    ///< the ancestors' instead, the nearest first
    bool includeInactive = false;
    bool arrayOfSearchType = true; ///< else an array of Component

    /// Returns the wrapper of a single result, or null when there is none. Several results come as an array, which may
    /// be empty, or go into the list: then it returns null, too.
    ScriptingObjectPtr Execute(ScriptingExceptionPtr* exception) const;
};

/// The first component of the type on the game object itself. Null when there is none.
ScriptingObjectPtr ComponentQueryFastPath(const GameObject& gameObject, ScriptingObjectPtr searchType,
                                          ScriptingExceptionPtr* exception);

/// Finds a component by the name of an engine class, or of a script class.
ScriptingObjectPtr GetComponentByName(const GameObject& gameObject, const core::string& typeName);
