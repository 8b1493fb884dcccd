#pragma once

#include "Modules/CrashReporting/CrashReport.h"
#include "Runtime/Threads/Mutex.h"

#include <atomic>
#include <optional>

/// What scripts want told in crash reports, by keys. Any thread. The caller checks the sizes.
///
/// A process that dies reads the pairs without a lock. So they lie in fixed slots; a change takes free ones, and is
/// visible once the other of two tables counts.
class CrashUserMetadata
{
public:
    static constexpr uint32_t kMaxCount = 64;
    static constexpr uint32_t kMaxKeySize = 255;
    static constexpr uint32_t kMaxValueSize = 1024;

    struct Slot
    {
        char key[kMaxKeySize + 1];
        char value[kMaxValueSize + 1];
    };

    CrashUserMetadata() = default;
    CrashUserMetadata(const CrashUserMetadata&) = delete;

    uint32_t GetCount() const;
    std::optional<core::string> Get(core::string_ref key) const;
    /// Replaces the key's present value. A new key needs room for one more.
    void Set(core::string_ref key, core::string_ref value);
    void Remove(core::string_ref key);
    dynamic_array<CrashReportMetadataEntry> GetEntries() const; ///< by their keys

    /// Reads without a lock, for a process that dies.
    template <class Visit>
    void VisitEntries(Visit visit) const
    {
        const Table& table = m_Tables[m_Present];
        for (uint32_t i = 0; i < table.count; ++i)
            visit(m_Slots[table.slots[i]]);
    }

private:
    /// The slots in use, in the order of their keys.
    struct Table
    {
        uint32_t count = 0;
        uint8_t slots[kMaxCount];
    };

    uint32_t FindPosition(core::string_ref key) const; // of the first key that isn't before it
    bool IsAt(uint32_t position, core::string_ref key) const;
    template <class Change>
    void ChangeTable(Change change);

    mutable Mutex m_Mutex;
    Slot m_Slots[kMaxCount + 1]; // one is always free: a value changes when all others are in use
    Table m_Tables[2];
    std::atomic<uint32_t> m_Present{0};
};
