#pragma once

#include <cstdint>

/// Makes the ids of script objects that are stored by reference. They must differ within one owner; those made from the
/// clock hardly ever meet those of another run either. Any thread may draw from a generator of its own.
class ReferenceIDGenerator
{
public:
    /// From now on, ids count up from this one.
    void SetSequential(uint32_t first)
    {
        m_IsSequential = true;
        m_Next = first;
    }
    int64_t Next();

private:
    bool m_IsSequential = false;
    uint32_t m_Next = 0;
};
