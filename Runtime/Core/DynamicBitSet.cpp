#include "Runtime/Core/DynamicBitSet.h"

#include "Runtime/Math/Rounding.h"

#include <algorithm>

void DynamicBitSet::Resize(size_t count, bool value)
{
    if (value && m_Size % 32 != 0)
        m_Words.back() |= ~uint32_t(0) << (m_Size % 32);
    m_Words.resize(DivideUp(count, 32), value ? ~uint32_t(0) : 0);
    m_Size = count;
    ClearBehindEnd();
    if (count == 0)
        m_Words.shrink_to_fit();
}

void DynamicBitSet::SetAll(bool value)
{
    std::fill(m_Words.begin(), m_Words.end(), value ? ~uint32_t(0) : 0);
    ClearBehindEnd();
}

void DynamicBitSet::ClearBehindEnd()
{
    if (m_Size % 32 != 0)
        m_Words.back() &= ~(~uint32_t(0) << (m_Size % 32));
}
