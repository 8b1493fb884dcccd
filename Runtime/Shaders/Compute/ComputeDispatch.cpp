/*
 * Runs a kernel of a compute shader on the device. Dispatch and DispatchIndirect both go through
 * PrepareDispatch, which gets the program for the current keywords, gathers its textures, samplers
 * and buffers into ResourceLists, fills its constant buffers and hands all this to the device
 * before the groups are started. What was set on the kernel or the shader goes before the global
 * properties. Resources are gathered before anything is bound, so a kernel that lacks one is
 * refused with the device's bindings unchanged.
 */
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Graphics/TextureAssets.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Shaders/Compute/ComputeProgram.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"

#include <algorithm>
#include <cstring>

// It shares a word with the bind point: a texture written at bind point 2 is passed as 0x80000002,
// a plain buffer there as 2.
constexpr uint32_t kReplacedBit = 1U << 31; // of a binding: another buffer, or a texture for a buffer

/// The lists of a kernel's resources that the device gets.
struct ComputeShader::ResourceLists
{
    class Bound;
    // Entry i of each list belongs to the same output. A buffer leaves its texture entry at none,
    // and a texture its buffer entry, so that the lists stay equally long.
    struct Outputs
    {
        dynamic_array<uint32_t> buffers{kMemTempAlloc}, textures{kMemTempAlloc}, dimensions{kMemTempAlloc};
        dynamic_array<uint8_t> mips{kMemTempAlloc};
        dynamic_array<uint32_t> bindings{kMemTempAlloc};
        dynamic_array<uint64_t> counters{kMemTempAlloc};
    };

    // Only points into the lists. They must outlive the use of the result and must not grow in
    // between, as a push_back may move their memory.
    ComputeResourceBindings GetBindings() const
    {
        return {{uint32_t(textures.size()), textures.data(), dimensions.data(), textureBindings.data(),
                 textureSamplers.data()},
                {uint32_t(samplers.size()), samplers.data(), samplerBindings.data()},
                {uint32_t(buffers.size()), buffers.data(), bufferBindings.data(), bufferCounters.data()},
                {uint32_t(outputs.buffers.size()), outputs.buffers.data(), outputs.textures.data(),
                 outputs.dimensions.data(), outputs.mips.data(), outputs.bindings.data(), outputs.counters.data()}};
    }

    dynamic_array<uint32_t> textures{kMemTempAlloc}, dimensions{kMemTempAlloc}, textureBindings{kMemTempAlloc};
    dynamic_array<uint32_t> textureSamplers{kMemTempAlloc};
    dynamic_array<uint32_t> samplers{kMemTempAlloc}, samplerBindings{kMemTempAlloc};
    dynamic_array<uint32_t> buffers{kMemTempAlloc}, bufferBindings{kMemTempAlloc};
    dynamic_array<uint64_t> bufferCounters{kMemTempAlloc};
    Outputs outputs;
};

static uint64_t GetCounter(const ComputeShaderResource& resource)
{
    // The inner casts keep a negative low half from spreading its sign over the high one: {-1, 0}
    // gives 0x00000000FFFFFFFF, and {3, 1} gives 0x0000000100000003.
    return uint64_t(uint32_t(resource.counter[1])) << 32 | uint32_t(resource.counter[0]);
}

/// Returns null when there is none.
template <class Map>
static auto* FindIn(const Map& map, FastPropertyName name)
{
    const auto found = map.find(name.index);
    return found == map.end() ? nullptr : &found->second;
}

/// Loads a texture again that was only unloaded. A destroyed one counts as none.
static ComputeShader::TextureBinding FindPresent(ComputeShader::TextureBinding binding)
{
    if (!IsFreedTextureID(binding.id))
        return binding;
    const Texture* const texture = FindUnloadedTexture(binding.id);
    // The texture may have another ID after loading, so this copy gets the new one, while the
    // dimension and the rest stay as they were set. The kernel keeps the old ID and comes through
    // here again at the next dispatch.
    binding.id = texture ? texture->GetTextureID() : kNoTextureID;
    return texture ? binding : ComputeShader::TextureBinding();
}

/// The resource that is bound to a kernel: its own, or else the global one. Destroyed ones count as none.
class ComputeShader::ResourceLists::Bound
{
public:
    Bound(const ComputeShader& shader, uint32_t kernel, const GlobalShaderProperties& globals)
        : m_Shader(shader), m_Kernel(shader.m_Kernels[kernel]), m_KernelIndex(int(kernel)), m_Globals(globals)
    {
    }

    /// The kernel's own bindings go first, whatever they are.
    bool HasOwnTexture(FastPropertyName name) const
    {
        // A buffer under the same name rules the texture out. A texture that was destroyed still
        // counts as the kernel's own here, so GatherResources reports it as not set instead of
        // taking a global resource.
        return !FindIn(m_Kernel.buffers, name) && FindIn(m_Kernel.textures, name);
    }

    TextureBinding FindTexture(FastPropertyName name) const
    {
        // An entry of the kernel ends the search even if it holds no texture, so setting none
        // hides a global texture of that name.
        if (const TextureBinding* const own = FindIn(m_Kernel.textures, name))
            return FindPresent(*own);
        const ShaderProperty global = m_Globals.sheet.FindProperty(name, kShaderPropTexture);
        if (!global)
            return TextureBinding();
        const TexturePropertyBinding& binding = static_cast<const TexturePropertyValue*>(global.data)->binding;
        return FindPresent({binding.textureID, binding.dimension});
    }

    GfxBufferID FindBuffer(FastPropertyName name) const
    {
        const GfxBufferID* buffer = FindIn(m_Kernel.buffers, name);
        // The global sheet is asked only if the kernel has no entry. A destroyed buffer of the
        // kernel therefore gives none, not the global one.
        if (!buffer)
            buffer = static_cast<const GfxBufferID*>(m_Globals.sheet.FindProperty(name, kShaderPropBuffer).data);
        return !buffer || IsFreedGfxResourceID(*buffer) ? kNoGfxBufferID : *buffer;
    }

    /// Logs why the kernel can't run, and returns false.
    bool Refuse(const ComputeShaderResource& resource, const char* reason) const
    {
        LogStringOnce(core::Format("Compute shader (%s): Property (%s) at kernel index (%i)%s", m_Shader.GetName(),
                                   resource.name.GetName(), m_KernelIndex, reason),
                      kError, m_Shader.GetInstanceID());
        return false;
    }

    bool CheckTexture(const ComputeShaderResource& resource, const TextureBinding& texture, const char* kind) const
    {
        if (texture.id == kNoTextureID)
            return Refuse(resource, " is not set");
        if (resource.texDimension == kTexDimUnknown || resource.texDimension == texture.dimension)
            return true;
        return Refuse(resource, core::Format(" has mismatching %stexture dimension (expected %d, got %d)", kind,
                                             int(resource.texDimension), int(texture.dimension))
                                    .c_str());
    }

private:
    const ComputeShader& m_Shader;
    const Kernel& m_Kernel;
    const int m_KernelIndex;
    const GlobalShaderProperties& m_Globals;
};

bool ComputeShader::GatherResources(uint32_t kernel, const Program& program, const GlobalShaderProperties& globals,
                                    ResourceLists& lists) const
{
    const ResourceLists::Bound bound(*this, kernel, globals);
    for (const ComputeShaderResource& resource : program.kernel.textures)
    {
        const TextureBinding texture = bound.FindTexture(resource.name);
        if (!bound.CheckTexture(resource, texture, ""))
            return false;
        lists.textures.push_back(texture.id);
        lists.dimensions.push_back(uint32_t(texture.dimension));
        lists.textureBindings.push_back(uint32_t(resource.bindPoint));
        lists.textureSamplers.push_back(uint32_t(resource.samplerBindPoint));
    }
    for (const ComputeShaderBuiltinSampler& sampler : program.kernel.builtinSamplers)
    {
        lists.samplers.push_back(sampler.sampler);
        lists.samplerBindings.push_back(uint32_t(sampler.bindPoint));
    }
    for (const ComputeShaderResource& resource : program.kernel.inBuffers)
    {
        const GfxBufferID buffer = bound.FindBuffer(resource.name);
        if (buffer == kNoGfxBufferID)
            return bound.Refuse(resource, " is not set");
        lists.buffers.push_back(buffer);
        lists.bufferBindings.push_back(uint32_t(resource.bindPoint));
        lists.bufferCounters.push_back(GetCounter(resource));
    }
    for (const ComputeShaderResource& resource : program.kernel.outBuffers)
    {
        // An output may be a buffer or a texture, and its declaration here doesn't tell which.
        // Without a binding of the kernel's own, a global buffer goes before a global texture.
        const bool hasOwnTexture = bound.HasOwnTexture(resource.name);
        const GfxBufferID buffer = hasOwnTexture ? kNoGfxBufferID : bound.FindBuffer(resource.name);
        const TextureBinding texture = buffer == kNoGfxBufferID ? bound.FindTexture(resource.name) : TextureBinding();
        const bool isTexture = hasOwnTexture || texture.id != kNoTextureID;
        if (texture.isNotForWriting)
            return bound.Refuse(resource,
                                ": Attempting to bind texture as UAV but the texture wasn't created with the UAV "
                                "usage flag set!");
        if (isTexture && !bound.CheckTexture(resource, texture, "output "))
            return false;
        const bool isMissing = !isTexture && buffer == kNoGfxBufferID;
        if (isMissing && !strstr(resource.name.GetName(), "_counterBuf")) // counters may be left out
            return bound.Refuse(resource, " is not set");
        ResourceLists::Outputs& outputs = lists.outputs;
        outputs.buffers.push_back(buffer);
        outputs.textures.push_back(texture.id);
        outputs.dimensions.push_back(uint32_t(texture.dimension));
        outputs.mips.push_back(texture.mip);
        outputs.bindings.push_back(uint32_t(resource.bindPoint) | (isTexture ? kReplacedBit : 0));
        outputs.counters.push_back(GetCounter(resource));
    }
    return true;
}

/// Programs with such keywords learn from a value whether they are on.
void ComputeShader::SetDynamicKeywords(const ShaderKeywordSet& keywords)
{
    // PrepareDispatch calls this before UpdateConstantBuffers, so that the values reach the
    // constants of the same dispatch. Keywords that are off are set to 0 as well, or they would
    // keep the 1 of an earlier dispatch.
    for (const uint16_t keyword : m_KeywordSpace.GetDynamicKeywords())
        SetInt(FastPropertyName(m_KeywordSpace.GetNames()[keyword].c_str()), keywords.IsEnabled(keyword));
}

void ComputeShader::UpdateConstantBuffers(Program& program, const GlobalShaderProperties& globals)
{
    GfxDevice& device = *GetGfxDevice();
    const size_t count = program.layouts.size();
    // Copies, because a buffer that was set from outside takes the place of the program's own for
    // this dispatch only. The program's lists have to stay intact for the next one.
    dynamic_array<ConstantBuffer*> buffers(program.buffers, kMemTempAlloc);
    dynamic_array<uint32_t> offsets(program.offsets, kMemTempAlloc), sizes(program.sizes, kMemTempAlloc);
    dynamic_array<int32_t> bindings(kMemTempAlloc);
    dynamic_array<uint32_t> values(kMemTempAlloc);
    uint32_t changed = 0;
    for (size_t i = 0; i < count; ++i)
    {
        bindings.push_back(program.kernel.cbs[i].bindPoint);
        const FastPropertyName name = program.layouts[i].name;
        const auto isThere = [](const ConstantBufferBinding* binding)
        { return binding && binding->buffer != kNoGfxBufferID && !IsFreedGfxResourceID(binding->buffer); };
        const ConstantBufferBinding* other = FindIn(m_ConstantBuffers, name);
        // Here a destroyed buffer of the shader does give way to the global one, unlike in
        // FindBuffer. If that is gone too, the program's own constants are used.
        if (!isThere(other))
            other = static_cast<const ConstantBufferBinding*>(
                globals.sheet.FindProperty(name, kShaderPropConstantBuffer).data);
        if (isThere(other))
        {
            // The device's list holds pointers, so the ID is carried in one. The bit in the
            // binding tells it from a real pointer.
            buffers[i] = reinterpret_cast<ConstantBuffer*>(uintptr_t(other->buffer));
            offsets[i] = other->offset;
            sizes[i] = other->size;
            bindings[i] = int32_t(uint32_t(bindings[i]) | kReplacedBit);
            // The program's own constants are left alone, as is their bit in uploaded: the device
            // still has them as last sent.
            continue;
        }
        // Offsets and sizes are in bytes, the constants in words. With sizes 32 and 16, the second
        // buffer starts at byte 32, which is word 8, and has 4 words.
        const std::span<uint32_t> present(program.constants.data() + program.offsets[i] / sizeof(uint32_t),
                                          program.sizes[i] / sizeof(uint32_t));
        // Starts from the present contents, since a parameter may be given fewer elements than it
        // has and the rest must stay. Working on a copy lets the result be compared with what the
        // device got last.
        values.assign(present.begin(), present.end());
        for (const ComputeShaderParam& param : program.layouts[i].params)
            if (const ComputeValue* const value = FindIn(m_Values, param.name))
                WriteComputeParam(param, *value, values);
            else
                WriteGlobalComputeParam(param, globals, device.GetBuiltinParams(), values);
        const uint32_t bit = 1U << i % 32;
        // Comparing alone isn't enough at first: the constants start as zeros, so a buffer whose
        // values are all 0 would look unchanged although the device never received it.
        if (program.uploaded & bit && std::equal(values.begin(), values.end(), present.begin()))
            continue;
        std::copy(values.begin(), values.end(), present.begin());
        changed |= bit;
    }
    // Beyond 32 buffers some share a bit, and are sent each time.
    program.uploaded |= count <= 32 ? changed : 0;
    if (!program.constants.empty())
        device.UpdateComputeConstantBuffers(uint32_t(count), buffers.data(), changed,
                                            program.constants.size() * sizeof(uint32_t), program.constants.data(),
                                            sizes.data(), offsets.data(), bindings.data());
}

ComputeShader::Program* ComputeShader::PrepareDispatch(int32_t kernel, const GlobalShaderProperties& globals)
{
    if (!GetGraphicsCaps().HasShaderCapabilities(kShaderCapsCompute))
    {
        LogErrorObject(GetInstanceID(), "Platform does not support compute shaders");
        return nullptr;
    }
    // The cast makes a negative index huge, so one comparison covers both ends: -1 becomes
    // 4294967295.
    if (uint32_t(kernel) >= GetKernelCount())
    {
        LogErrorObject(GetInstanceID(), "%s.compute: Kernel index (%i) out of range", GetName(), kernel);
        return nullptr;
    }
    Program* const program = GetProgram(uint32_t(kernel), globals, true);
    if (!program || !program->handle)
    {
        LogErrorObject(GetInstanceID(), "%s.compute: Kernel at index (%i) is invalid", GetName(), kernel);
        return nullptr;
    }
    if (!m_KeywordSpace.GetDynamicKeywords().IsEmpty())
    {
        ShaderKeywordSet keywords(m_KeywordSpace, kMemTempAlloc);
        m_KeywordSpace.CombineWithGlobalState(globals.keywords, m_Keywords, keywords);
        // A dynamic keyword that this kernel doesn't declare counts as off, even if it is enabled
        // on the shader or globally.
        keywords.And(m_Kernels[kernel].keywords);
        SetDynamicKeywords(keywords);
    }
    ResourceLists lists;
    if (!GatherResources(uint32_t(kernel), *program, globals, lists))
        return nullptr;
    GetGfxDevice()->PrepareComputeProgram(program->handle);
    UpdateConstantBuffers(*program, globals);
    GetGfxDevice()->UpdateComputeResources(lists.GetBindings());
    return program;
}

bool ComputeShader::Dispatch(int32_t kernel, int32_t x, int32_t y, int32_t z, const GlobalShaderProperties* globals)
{
    // The limit is for each axis, not for the product: 65535 x 2 x 1 groups pass, 65536 x 1 x 1
    // don't.
    constexpr int32_t kMost = 65535;
    Program* const program = PrepareDispatch(kernel, globals ? *globals : GetGlobalShaderProperties());
    if (!program)
        return false;
    // The counts are checked after the kernel has been prepared, so errors in its resources are
    // logged first.
    if (std::min({x, y, z}) < 1)
    {
        LogErrorObject(GetInstanceID(), "Thread group size must be above zero");
        return false;
    }
    if (std::max({x, y, z}) > kMost)
    {
        LogErrorObject(GetInstanceID(), "Thread group count is above the maximum allowed limit. Maximum allowed thread "
                                        "group count is 65535.");
        return false;
    }
    GetGfxDevice()->DispatchComputeProgram(program->handle, uint32_t(x), uint32_t(y), uint32_t(z));
    return true;
}

bool ComputeShader::DispatchIndirect(int32_t kernel, GfxBufferID arguments, uint32_t offset,
                                     const GlobalShaderProperties* globals)
{
    Program* const program = PrepareDispatch(kernel, globals ? *globals : GetGlobalShaderProperties());
    // The group counts are in a buffer that the device reads, so they can't be compared with the
    // limits here.
    if (program)
        GetGfxDevice()->DispatchComputeProgramIndirect(program->handle, arguments, offset);
    return program != nullptr;
}
