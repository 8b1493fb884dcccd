#pragma once

#include "Modules/Animation/Animator/Animator.h"
#include "Runtime/GameCode/ComponentInUse.h"

/// While an animator writes properties, scripts may hear of it, and do anything to the animator: it isn't destroyed at
/// once, and keeps what it is bound to until the end. Then it may be uninitialised.
class Animator::PropertyWriting
{
public:
    explicit PropertyWriting(Animator& animator) : m_Animator(animator), m_InUse(animator)
    {
        animator.m_IsWritingProperties = true;
    }
    PropertyWriting(const PropertyWriting&) = delete;
    ~PropertyWriting()
    {
        m_Animator.m_IsWritingProperties = false;
        if (m_Animator.m_MustClear)
            m_Animator.ClearInternalState();
    }

private:
    Animator& m_Animator;
    const ComponentInUse m_InUse;
};
