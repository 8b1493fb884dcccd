#pragma once

#include "Runtime/BaseClasses/Object.h"

/// While it lives, scripts may not destroy anything at once: whoever calls them goes on with what he has. They are told
/// to have it destroyed at the end of the frame. Main thread only.
///
///     const DestructionBan ban;
class DestructionBan
{
public:
    DestructionBan() : m_Before(SetExecutionRestrictions(GetExecutionRestrictions() | kNoDestruction)) {}
    DestructionBan(const DestructionBan&) = delete;
    ~DestructionBan() { SetExecutionRestrictions(m_Before); }

private:
    const uint32_t m_Before;
};
