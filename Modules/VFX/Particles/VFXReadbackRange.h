#pragma once

#include "Modules/VFX/Gpu/VFXReadbackRequest.h"
#include "Runtime/Core/DynamicArray.h"

/// Reads a part of a buffer back, as it was some frames ago: one record for each effect of a batch.
class VFXReadbackRange final : public VFXReadbackRequest
{
public:
    explicit VFXReadbackRange(size_t wordCount) : m_Words(wordCount, 0U, kMemVFX) {}

    void Request(RenderingCommandBuffer& commands, const GraphicsBuffer& buffer);
    /// Whether new words have come since the last call.
    bool TakeNewWords();
    const dynamic_array<uint32_t>& GetWords() const { return m_Words; }

private:
    void OnReadback(const AsyncGPUReadbackRequest& result) override;

    dynamic_array<uint32_t> m_Words;
    bool m_HasNewWords = false;
};
