/*
 * Keeps commands in buckets sorted by key, and their payloads in one shared array of words. A
 * single cursor serves two phases: it remembers the last bucket while commands are added, and
 * marks the next one while they run. So ExecuteStep has to be called with kNoKey between the two,
 * which also yields the first key.
 */
#include "Modules/VFX/Batches/VFXTaskCommandList.h"

#include "Modules/VFX/Manager/VFXCullVisibility.h"

#include <cstring>

void VFXTaskCommandList::AddCommand(uint32_t key, void (*run)(const void*), const void* payload, size_t payloadSize,
                                    const VFXBatch* batch)
{
    const size_t place = m_Payloads.size();
    // Rounds up to whole words: 12 bytes take (12 + 7) / 8 = 2. Commands keep an index because the
    // array may move when it grows.
    m_Payloads.resize_uninitialized(place + (payloadSize + sizeof(uint64_t) - 1) / sizeof(uint64_t));
    std::memcpy(&m_Payloads[place], payload, payloadSize);
    GetBucket(key).commands.push_back({run, batch, place});
}

VFXTaskCommandList::Bucket& VFXTaskCommandList::GetBucket(uint32_t key)
{
    // Going on from the last bucket saves a search when keys repeat or rise; a lower key starts
    // again from the front.
    if (m_Cursor >= m_Buckets.size() || m_Buckets[m_Cursor].key > key)
        m_Cursor = 0;
    while (m_Cursor < m_Buckets.size() && m_Buckets[m_Cursor].key < key)
        ++m_Cursor;
    if (m_Cursor == m_Buckets.size() || m_Buckets[m_Cursor].key != key)
        m_Buckets.insert(m_Buckets.begin() + m_Cursor, Bucket{key, dynamic_array<Command>(m_Buckets.get_label())});
    return m_Buckets[m_Cursor];
}

uint32_t VFXTaskCommandList::ExecuteStep(uint32_t key, const VFXCullVisibility* camera)
{
    // A key other than the cursor's runs nothing and leaves the cursor there, so a list without
    // that key just waits for its turn.
    if (key == kNoKey)
        m_Cursor = 0;
    else if (m_Cursor < m_Buckets.size() && m_Buckets[m_Cursor].key == key)
    {
        for (const Command& command : m_Buckets[m_Cursor].commands)
            if (!camera || !command.batch || camera->visibleInstances.count(command.batch) != 0)
                command.run(&m_Payloads[command.payload]);
        ++m_Cursor;
    }
    while (m_Cursor < m_Buckets.size() && m_Buckets[m_Cursor].commands.empty())
        ++m_Cursor;
    return m_Cursor < m_Buckets.size() ? m_Buckets[m_Cursor].key : kNoKey;
}

uint32_t VFXTaskCommandList::GetLastStage() const
{
    for (size_t i = m_Buckets.size(); i > 0; --i)
        if (!m_Buckets[i - 1].commands.empty())
            return m_Buckets[i - 1].key >> 16;
    return 0;
}

void VFXTaskCommandList::Clear()
{
    // The emptied buckets stay, which is why ExecuteStep and GetLastStage skip those without
    // commands.
    for (Bucket& bucket : m_Buckets)
        bucket.commands.clear();
    m_Payloads.clear();
    m_Cursor = 0;
}

void VFXTaskCommandList::Reset()
{
    m_Buckets.clear_dealloc();
    m_Payloads.clear_dealloc();
    m_Cursor = 0;
}
