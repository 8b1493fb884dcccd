#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Float4.h"

/// The value that a parameter or an attenuation has at some time of the graph's clock. Kernels read the keys of their
/// parameters by themselves.
struct DSPKey
{
    static constexpr uint32_t kNone = ~0u;

    uint32_t next = kNone; ///< the next key's place in the pool
    bool isUsed = false;
    uint64_t clock = 0;
    Float4 value = {};
};
static_assert(sizeof(DSPKey) == 32); // scripts know this struct

/// A number, or one for each of up to four channels, that goes straight from key to key. A parameter has the same in
/// all four lanes.
struct DSPKeyedValue
{
    bool HasKeys() const { return firstKey != DSPKey::kNone; }
    bool StaysAt(Float4 other) const
    {
        const Int4 equal = value == other;
        return !HasKeys() && (equal[0] & equal[1] & equal[2] & equal[3]);
    }

    Float4 value = {};
    uint32_t firstKey = DSPKey::kNone; ///< the next one that the clock will reach. The others follow in time.
};

/// The keys of all values of one graph:
///
///     keys.Set(gain, Splat(0.5F), clock, 480);       // fades for 480 frames
///     keys.AddKey(gain, clock + 4800, &full, clock); // then rises
///
/// Keys are added between two mixes only. While the graph mixes, each value has its keys taken away by one thread, and
/// those of other values by others.
class DSPKeyPool
{
public:
    explicit DSPKeyPool(MemLabelId label) : m_Keys(label) {}

    /// Drops all keys. The value then changes to this one within so many frames, or at once if there are none.
    void Set(DSPKeyedValue& keyed, Float4 value, uint64_t now, uint32_t frameCount);
    /// Adds a key behind the last one, whose value stays until then. If the key comes too late, or before another one,
    /// it is left out, and the log says so.
    void AddKey(DSPKeyedValue& keyed, uint64_t clock, const Float4* value, uint64_t now);

    /// Drops the keys up to that time, or all.
    void DropUpTo(DSPKeyedValue& keyed, uint64_t clock = ~uint64_t(0));

    /// Its value in the next frame, for an attenuation on its way from key to key:
    ///
    ///     DSPKeyPool::Ramp ramp(keys, attenuation, clock);
    ///     for (...) ramp.Advance();
    class Ramp
    {
    public:
        Ramp(DSPKeyPool& pool, DSPKeyedValue& keyed, uint64_t clock);
        /// Returns the value in the next frame, which is never below 0. The keyed value follows.
        Float4 Advance();

    private:
        void SetTarget();

        DSPKeyPool& m_Pool;
        DSPKeyedValue& m_Keyed;
        uint64_t m_Clock;
        uint64_t m_StartClock;
        Float4 m_StartValue;
        Float4 m_Step = {};
    };

    const DSPKey* GetKeys() const { return m_Keys.data(); }

private:
    const DSPKey* FindLast(const DSPKeyedValue& keyed) const;
    void Append(DSPKeyedValue& keyed, uint64_t clock, Float4 value);
    void DropFirst(DSPKeyedValue& keyed);

    dynamic_array<DSPKey> m_Keys;
    size_t m_SearchStart = 0; // a free key is likely to be found from here on
};
