#pragma once

#include "Runtime/BaseClasses/EditorExtension.h"

/// A script on a game object, or a script asset.
// Provisional: has no data, and is not registered: references to such an object lead nowhere.
class MonoBehaviour : public EditorExtension
{
    DECLARE_NATIVE_CLASS(MonoBehaviour, EditorExtension, 114)

public:
    using EditorExtension::EditorExtension;
};
