/*
 * Hands out ids, either from the generator's own counter or from one shared by the process under a
 * lock. The shared counter is moved up to the clock once per 1024 ids and counts on in between; it
 * only goes forward, so ids do not repeat.
 */
#include "Runtime/Mono/Serialization/ReferenceIDGenerator.h"

#include "Runtime/Core/DateTime.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Threads/SimpleLock.h"

#include <xxhash.h>

namespace
{
// An id is a hash of the date (23 bits), the second within the month (22 bits) and a count (18 bits).
constexpr int kSecondShift = 18;
// The three parts fill 23 + 22 + 18 = 63 bits, which leaves the sign bit clear.
constexpr int kDateShift = 40;
constexpr uint32_t kIdsPerLookAtClock = 1024;

SimpleLock s_Lock; // guards what follows
int64_t s_NextID = 0;
uint32_t s_IdsBeforeLookAtClock = 0;
int32_t s_MonthOfIDs = 0;
uint32_t s_HashSeed = 0x1ED6F7EA;

int64_t HashDate(int32_t year, int32_t month, int32_t day)
{
    const core::string date = core::Format("%d-%d-%d", year, month, day);
    uint32_t hash;
    do
        hash = XXH32(date.data(), date.size(), s_HashSeed++) & 0x7FFFFF;
    while (hash < 9); // small ids are left to people and counters
    return hash;
}

void CatchUpWithClock()
{
    int32_t year, month, day, hour, minute, second, fraction;
    DateTime::Now().Split(year, month, day, hour, minute, second, fraction);
    const int32_t monthKey = year * 12 + month;
    const int64_t dateHash = monthKey == s_MonthOfIDs ? s_NextID >> kDateShift : HashDate(year, month, day);
    // At most 2,764,799, on the 31st at 23:59:59, which fits in 22 bits.
    const int64_t seconds = ((day * 24 + hour) * 60 + minute) * 60 + second;
    const int64_t candidate = dateHash << kDateShift | seconds << kSecondShift;
    // A candidate that is not ahead is dropped and counting goes on. If a new month's hash is too
    // low, the month is not noted either, so the next look tries another seed.
    if (candidate <= s_NextID)
        return;
    s_NextID = candidate;
    s_MonthOfIDs = monthKey;
}
} // namespace

int64_t ReferenceIDGenerator::Next()
{
    if (m_IsSequential)
        return m_Next++;

    SimpleLock::AutoLock lock(s_Lock);
    if (s_IdsBeforeLookAtClock == 0)
    {
        CatchUpWithClock();
        s_IdsBeforeLookAtClock = kIdsPerLookAtClock;
    }
    --s_IdsBeforeLookAtClock;
    return s_NextID++;
}
