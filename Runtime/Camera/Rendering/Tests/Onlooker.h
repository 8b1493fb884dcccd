/*
 * Writes down the camera messages a component receives, and runs an optional test callback at
 * each.
 */
#pragma once

#include "Runtime/GameCode/Component.h"

#include <functional>
#include <string>
#include <utility>

/// Hears what scripts hear of the camera on its game object, and may interfere.
class Onlooker : public Component
{
    DECLARE_NATIVE_CLASS(Onlooker, Component, 5520)

public:
    using Component::Component;
    static void InitializeClass();

    // Empties the trace, so the next call gives only newer events.
    std::string TakeTrace() { return std::exchange(m_Trace, ""); }
    std::function<void()> beforeCull, beforeRender, afterRender;

private:
    void Note(const char* event, const std::function<void()>& interfere)
    {
        // Added first, so a callback that takes the trace finds its own event there.
        m_Trace += event;
        if (interfere)
            interfere();
    }
    void OnPreCull() { Note("cull ", beforeCull); }
    void OnPreRender() { Note("render ", beforeRender); }
    void OnPostRender() { Note("done ", afterRender); }

    std::string m_Trace;
};
