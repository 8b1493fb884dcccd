#pragma once

#include "Runtime/Core/IntrusiveList.h"

class Object;

/// A complaint that a component has, and that may be settled before the next step: then the component takes it back.
///
///     DeferredPhysicsMessage m_ScaleWarning{"The scale must not be negative.", this, true};
///     ...
///     GetPhysicsManager().QueueDeferredMessage(m_ScaleWarning); // waits once, however often it is queued
///     m_ScaleWarning.node.Unlink();                             // settled
struct DeferredPhysicsMessage
{
    DeferredPhysicsMessage(const char* text, Object* object, bool isWarning)
        : text(text), object(object), isWarning(isWarning)
    {
    }

    const char* text; ///< must outlive the message
    Object* object;
    bool isWarning;
    ListNode<DeferredPhysicsMessage> node{this};
};
