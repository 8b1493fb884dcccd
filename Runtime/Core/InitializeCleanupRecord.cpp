/*
 * Keeps the living records in a linked list, which constructors join at the front and destructors
 * leave. Start and stop each sort a copy of that list and walk it, and a flag in each record
 * decides whether its function is due.
 */
#include "Runtime/Core/InitializeCleanupRecord.h"

#include "Runtime/Core/DynamicArray.h"

#include <algorithm>

namespace
{
// Null before any constructor runs, so records of different source files may register in any
// order.
InitializeCleanupRecord* s_Newest;
}

InitializeCleanupRecord::InitializeCleanupRecord(Function initialize, Function cleanup, int32_t order, void* userData)
    : m_Order(order), m_UserData(userData), m_Initialize(initialize), m_Cleanup(cleanup), m_Next(s_Newest)
{
    if (s_Newest)
        s_Newest->m_Previous = this;
    s_Newest = this;
}

InitializeCleanupRecord::~InitializeCleanupRecord()
{
    (m_Previous ? m_Previous->m_Next : s_Newest) = m_Next;
    if (m_Next)
        m_Next->m_Previous = m_Previous;
}

dynamic_array<InitializeCleanupRecord*> InitializeCleanupRecord::CollectInOrder()
{
    dynamic_array<InitializeCleanupRecord*> records(kMemManager);
    for (InitializeCleanupRecord* record = s_Newest; record; record = record->m_Next)
        records.push_back(record);
    // The address settles equal orders, since std::sort keeps no order among equals.
    std::sort(records.begin(), records.end(),
              [](const InitializeCleanupRecord* a, const InitializeCleanupRecord* b)
              { return a->m_Order != b->m_Order ? a->m_Order < b->m_Order : a < b; });
    return records;
}

void InitializeCleanupRecord::InitializeAll()
{
    for (InitializeCleanupRecord* record : CollectInOrder())
    {
        if (record->m_Initialize && !record->m_Initialized)
            record->m_Initialize(record->m_UserData);
        // Set even without an initialize function, or a record that only has a cleanup would be
        // passed over at the end.
        record->m_Initialized = true;
    }
}

void InitializeCleanupRecord::CleanupAll()
{
    dynamic_array<InitializeCleanupRecord*> records = CollectInOrder();
    std::reverse(records.begin(), records.end());
    for (InitializeCleanupRecord* record : records)
    {
        if (record->m_Cleanup && record->m_Initialized)
            record->m_Cleanup(record->m_UserData);
        record->m_Initialized = false;
    }
}
