/*
 * Keeps the keys of a graph's values in one shared array, where the keys of each value form a list
 * in order of time, linked by index. Set and AddKey put keys at the end of such a list through
 * Append. A Ramp goes frame by frame from key to key and drops those that it has passed, which
 * frees their slots for Append.
 */
#include "Modules/DSPGraph/DSPKeyPool.h"

#include "Runtime/Logging/LogEntry.h"

#include <cfloat>

void DSPKeyPool::Set(DSPKeyedValue& keyed, Float4 value, uint64_t now, uint32_t frameCount)
{
    DropUpTo(keyed);
    // The last frame of the fade already has the value: 5 frames from clock 8 put the key at 12.
    if (frameCount == 0)
        keyed.value = value;
    else if (!keyed.StaysAt(value))
        Append(keyed, now + frameCount - 1, value);
}

void DSPKeyPool::AddKey(DSPKeyedValue& keyed, uint64_t clock, const Float4* value, uint64_t now)
{
    const DSPKey* last = FindLast(keyed);
    if (clock < now)
        LogError("Scheduling float key for DSP clock in the past");
    else if (last && clock <= last->clock)
        LogError("Adding non-consecutive change key to parameter, aborting.");
    else
        Append(keyed, clock, value ? *value : last ? last->value : keyed.value);
}

const DSPKey* DSPKeyPool::FindLast(const DSPKeyedValue& keyed) const
{
    const DSPKey* last = nullptr;
    for (uint32_t i = keyed.firstKey; i != DSPKey::kNone; i = last->next)
        last = &m_Keys[i];
    return last;
}

void DSPKeyPool::Append(DSPKeyedValue& keyed, uint64_t clock, Float4 value)
{
    constexpr size_t kGrowth = 128;
    const size_t count = m_Keys.size();
    size_t index = m_SearchStart;
    // Goes round the array once at most. If no slot is free, the first new one serves.
    for (size_t i = 0; i < count && m_Keys[index].isUsed; ++i)
        index = index + 1 < count ? index + 1 : 0;
    if (count == 0 || m_Keys[index].isUsed)
    {
        index = count;
        m_Keys.resize(count + kGrowth);
    }
    m_SearchStart = index;

    m_Keys[index] = {DSPKey::kNone, true, clock, value};
    // Only now, since resize may have moved the keys. The new key is not linked yet, so this finds
    // the one before it.
    if (const DSPKey* last = FindLast(keyed))
        m_Keys[size_t(last - m_Keys.data())].next = uint32_t(index);
    else
        keyed.firstKey = uint32_t(index);
}

void DSPKeyPool::DropFirst(DSPKeyedValue& keyed)
{
    DSPKey& key = m_Keys[keyed.firstKey];
    keyed.firstKey = key.next;
    // m_SearchStart stays as it is, since threads that drop the keys of other values would share
    // it.
    key = DSPKey();
}

void DSPKeyPool::DropUpTo(DSPKeyedValue& keyed, uint64_t clock)
{
    while (keyed.HasKeys() && m_Keys[keyed.firstKey].clock <= clock)
        DropFirst(keyed);
}

DSPKeyPool::Ramp::Ramp(DSPKeyPool& pool, DSPKeyedValue& keyed, uint64_t clock)
    : m_Pool(pool), m_Keyed(keyed), m_Clock(clock), m_StartClock(clock), m_StartValue(keyed.value)
{
    SetTarget();
}

void DSPKeyPool::Ramp::SetTarget()
{
    m_Step = Float4{};
    if (!m_Keyed.HasKeys())
        return;
    const DSPKey& target = m_Pool.m_Keys[m_Keyed.firstKey];
    // Clocks are unsigned: a key that is not ahead would give a huge distance or a division by
    // zero.
    if (target.clock > m_StartClock)
        m_Step = (target.value - m_StartValue) / float(target.clock - m_StartClock);
}

Float4 DSPKeyPool::Ramp::Advance()
{
    while (m_Keyed.HasKeys())
    {
        const DSPKey& target = m_Pool.m_Keys[m_Keyed.firstKey];
        if (m_Clock <= target.clock && target.clock != 0)
            break;
        m_StartClock = target.clock;
        m_StartValue = target.value;
        m_Pool.DropFirst(m_Keyed);
        SetTarget();
    }
    const Float4 value = m_StartValue + float(m_Clock++ - m_StartClock) * m_Step;
    const Float4 most = Splat(FLT_MAX);
    // NaN fails the comparison, too, and becomes 0.
    const Float4 positive = value > 0 ? value : Float4{};
    return m_Keyed.value = positive < most ? positive : most;
}
