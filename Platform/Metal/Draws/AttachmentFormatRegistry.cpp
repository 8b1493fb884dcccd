/*
 * Numbers keys in the order of their first arrival; the map owns them, and the vector leads from
 * number to key.
 */
#include "Platform/Metal/Draws/AttachmentFormatRegistry.h"

uint16_t AttachmentFormatRegistry::RegisterAttachmentFormat(const AttachmentFormatKey& key)
{
    const Mutex::AutoLock lock(m_Mutex);
    const auto [entry, isNew] = m_Indices.try_emplace(key, uint16_t(m_Keys.size()));
    // Map nodes don't move, so this address stays valid.
    if (isNew)
        m_Keys.push_back(&entry->first);
    return entry->second;
}

const AttachmentFormatKey& AttachmentFormatRegistry::GetRegisteredAttachmentFormat(uint16_t index)
{
    const Mutex::AutoLock lock(m_Mutex);
    return *m_Keys[index];
}
