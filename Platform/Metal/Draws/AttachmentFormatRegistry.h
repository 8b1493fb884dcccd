#pragma once

#include "Platform/Metal/Commands/AttachmentFormatKey.h"
#include "Runtime/Threads/Mutex.h"

#include <map>
#include <vector>

/// Gives each combination of target formats a small number, for pipeline keys. Any thread may ask.
class AttachmentFormatRegistry
{
public:
    uint16_t RegisterAttachmentFormat(const AttachmentFormatKey& key);
    /// The key stays as long as the registry.
    const AttachmentFormatKey& GetRegisteredAttachmentFormat(uint16_t index);

private:
    Mutex m_Mutex;
    std::map<AttachmentFormatKey, uint16_t> m_Indices;
    std::vector<const AttachmentFormatKey*> m_Keys; // in the map
};
