#pragma once

#include "Runtime/GfxDevice/GpuProgram.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Shaders/Keywords/ShaderKeywordSet.h"
#include "Runtime/Shaders/Programs/PackedCode.h"

#include <atomic>

class GfxDevice;
class ShaderProgram;
struct GpuProgramCreationRecord;
struct SerializedSubProgram;

/// One compiled variant of a ShaderProgram, which owns it. When it is first drawn with, its code is read, and its GPU
/// program made; then the code goes.
class ShaderSubProgram final : public SharedObject
{
public:
    /// The code will be read from the shader's blobs. Takes over the parameters.
    ShaderSubProgram(ShaderProgram& owner, const ShaderKeywordSet& keywords, uint32_t blobIndex,
                     GpuProgramParameters* parameters);

    /// Takes the code and the vertex inputs from a stored variant. The code is packed with the owner's first one.
    void SetCode(const SerializedSubProgram& source);

    /// The keywords that select it, by their numbers in the shader that it was made for.
    const ShaderKeywordSet& GetKeywords() const { return m_Keywords; }
    void ResizeKeywords(const LocalKeywordSpace& space) { m_Keywords.ResizeToSpace(space); }

    /// Returns null until it is first drawn with, and where the device cannot make one.
    GpuProgram* GetGpuProgram() const { return m_GpuProgram.load(std::memory_order_acquire); }
    /// Says where its properties go, even before there is a GPU program.
    const GpuProgramParameters* GetParameters() const;
    /// The channels of a mesh that it reads. On some devices, only its GPU program knows.
    const VertexInputs& GetVertexInputs() const { return m_VertexInputs; }

    /// Makes the GPU program, unless there is one. Returns false when it cannot be drawn with. Any thread may call it.
    bool EnsureGpuProgram();

private:
    ~ShaderSubProgram() override;
    bool ReadCode(PackedCode::Code& out);
    void SetVertexInputs(const SerializedSubProgram& source);
    bool IsSupported() const;
    void DescribeProgram(GpuProgramCreationRecord& record) const;
    void KeepProgram(GfxDevice& device, GpuProgram* program, const GpuProgramCreationRecord& record);

    ShaderProgram& m_Owner;
    ShaderKeywordSet m_Keywords;
    VertexInputs m_VertexInputs;
    std::atomic<GpuProgram*> m_GpuProgram{nullptr};

    // These are only there until there is a GPU program.
    PackedCode m_Code;
    uint32_t m_BlobIndex; ///< 0xFFFFFFFF: the code is in memory, or lost
    bool m_HasFailed = false;
    GpuProgramParameters* m_Parameters;
};
