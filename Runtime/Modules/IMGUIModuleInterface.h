#pragma once

#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Modules/ModuleInterfaces.h"
#include "Runtime/Mono/ScriptingTypes.h"

#include <cstdint>

class MonoBehaviour;
struct ObjectGUIState;

/// The functions of the immediate-mode GUI for the rest of the engine. It runs the OnGUI methods of scripts.
class IMGUIModuleInterface
{
public:
    /// Runs one script's OnGUI for the present event. Returns true when the script has used the event up.
    virtual bool DoOnGUI(int32_t display, ObjectGUIState& state, int32_t layoutType, int32_t skinMode,
                         ScriptingMethodPtr method, int32_t instanceID) = 0;
    /// The script gets all events until its node is unlinked.
    virtual void AddGUIObject(ListNode<MonoBehaviour>& node) = 0;
    /// A bit for each display on which scripts of the class want to show something.
    virtual uint32_t GetGUITargetDisplayMask(ScriptingClassPtr scriptClass) = 0;
    /// Draws it above all else that the display shows.
    virtual void RepaintDisplay(int32_t display) = 0;

    virtual void ClearDeveloperConsole() = 0;
    virtual void SetDeveloperConsoleEnabled(bool isEnabled) = 0;
    virtual bool IsDeveloperConsoleEnabled() = 0;
    virtual void SetDeveloperConsoleVisible(bool isVisible) = 0;
    virtual bool IsDeveloperConsoleVisible() = 0;

protected:
    ~IMGUIModuleInterface() = default;
};
