#pragma once

#include "Modules/VFX/Gpu/VFXReadbackRequest.h"
#include "Runtime/Core/DynamicArray.h"

/// Words of a buffer as they were some frames ago: one record for each effect of a batch.
class VFXReadbackRange final : public VFXReadbackRequest
{
public:
    explicit VFXReadbackRange(size_t wordCount) : m_Words(wordCount, 0U, kMemVFX) {}

    void Request(RenderingCommandBuffer& commands, const GraphicsBuffer& buffer);
    /// Whether new ones are there. Tells it once.
    bool TakeNewWords();
    const dynamic_array<uint32_t>& GetWords() const { return m_Words; }

private:
    void OnReadback(const AsyncGPUReadbackRequest& result) override;

    dynamic_array<uint32_t> m_Words;
    bool m_HasNewWords = false;
};
