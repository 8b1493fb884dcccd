/*
 * Holds the compiled functions of a ray tracing shader for each device type, and the constants,
 * textures and buffers set by name. The setters for values, textures and buffers first get the
 * functions for the present device from GetUsableFunctions, and keep something only if these have
 * a resource of that name. Values are written into byte buffers laid out like the shader's
 * constant buffers, while textures and buffers are kept by name index in maps for each scope.
 * Loading the shader again clears the constants.
 */
#include "Runtime/Shaders/RayTracing/RayTracingShader.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Shaders/RayTracing/RayTracingConstants.h"

#include <algorithm>

template <class TransferFunction>
void RayTracingShader::Transfer(TransferFunction& transfer)
{
    // The order here is that of the stored data, with the alignment after the variants, so
    // swapping fields would make existing data unreadable.
    Super::Transfer(transfer);
    transfer.Transfer(m_Variants, "variants");
    transfer.Align();
    transfer.Transfer(m_MaxRecursionDepth, "m_MaxRecursionDepth");
}
IMPLEMENT_OBJECT_TRANSFER(RayTracingShader)
REGISTER_NATIVE_CLASS(RayTracingShader, "Core")

void RayTracingShader::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    // The layouts may be different after loading, and bytes written for the old ones would be in
    // the wrong places. The next SetValue sizes the buffers anew.
    for (auto& constants : m_Constants)
        constants.clear();
}

// --- What there is ---

const RayTracingShaderVariant* RayTracingShader::FindVariant(GfxDeviceType renderer) const
{
    const auto found =
        std::find_if(m_Variants.begin(), m_Variants.end(),
                     [=](const RayTracingShaderVariant& variant) { return variant.targetRenderer == renderer; });
    // The result points into m_Variants, so it doesn't outlive a change of that list.
    return found == m_Variants.end() ? nullptr : found;
}

static void ReportOnce(const RayTracingShader& shader, const core::string& message)
{
    LogStringOnce(message, kError | kNoStackTrace, shader.GetInstanceID());
}

/// The functions for the present device. Null, and an error the first time, when they are missing or did not compile.
const RayTracingShaderReflectionData* RayTracingShader::GetUsableFunctions() const
{
    // Nothing is reported here, as a device without ray tracing is no error in the shader.
    if (!GetGraphicsCaps().m_HasRayTracing)
        return nullptr;
    const RayTracingShaderVariant* variant = FindVariant(GetGfxDevice()->GetRenderer());
    // A variant without code counts as failed too, even if it has no errors.
    if (variant && !variant->resourceReflectionData.hasErrors && !variant->resourceReflectionData.code.empty())
        return &variant->resourceReflectionData;
    ReportOnce(*this, core::Format("Please fix all the compilation errors for Ray Tracing Shader \"%s\"!", GetName()));
    return nullptr;
}

template <class List>
static bool HasName(const List& list, FastPropertyName name)
{
    return std::any_of(list.begin(), list.end(), [=](const auto& entry) { return entry.name == name; });
}

// --- Values ---

void RayTracingShader::SetValue(FastPropertyName name, ComputeValue::Type type, const void* data, size_t size,
                                uint32_t count)
{
    const RayTracingShaderReflectionData* functions = GetUsableFunctions();
    if (!functions)
        return;
    const std::span words(static_cast<const uint32_t*>(data), size / sizeof(uint32_t));
    // A local parameter wins: the global ones are tried only if no local one has that name.
    if (!SetValueInScope(functions->localResources, kLocal, name, type, words, count))
        SetValueInScope(functions->globalResources, kGlobal, name, type, words, count);
}

/// Returns false when there is no such value.
bool RayTracingShader::SetValueInScope(const RayTracingShaderResources& resources, Scope scope, FastPropertyName name,
                                       ComputeValue::Type type, std::span<const uint32_t> words, uint32_t count)
{
    const auto& layouts = resources.constantBuffersDesc;
    for (size_t i = 0; i < layouts.size(); ++i)
        for (const RayTracingShaderParam& param : layouts[i].params)
            if (param.name == name)
            {
                // Makes a place for each buffer of the scope, so that the index i means the same
                // here as in the layouts. Buffers that no value was written to stay empty.
                m_Constants[scope].resize(layouts.size());
                dynamic_array<uint8_t>& buffer = m_Constants[scope][i];
                // A negative size in the data becomes 0; WriteRayTracingParam then has no room and
                // writes nothing.
                buffer.resize(size_t(std::max(layouts[i].byteSize, 0)));
                WriteRayTracingParam(param, type, words, count, buffer);
                // True as soon as the name is found, even if nothing could be written, which keeps
                // SetValue from trying the global scope.
                return true;
            }
    return false;
}

std::span<const uint8_t> RayTracingShader::GetConstants(Scope scope, uint32_t buffer) const
{
    const auto& buffers = m_Constants[scope];
    return buffer < buffers.size() ? std::span(buffers[buffer].data(), buffers[buffer].size())
                                   : std::span<const uint8_t>();
}

void RayTracingShader::SetConstantBuffer(FastPropertyName name, GfxBufferID buffer, uint32_t offset, uint32_t size)
{
    // Passed on without asking GetUsableFunctions, so a name that the shader lacks isn't filtered
    // out here.
    m_ConstantBuffers.SetConstantBuffer(name, {buffer, offset, size});
}

// --- Textures and buffers ---

static const RayTracingShaderResources& GetResources(const RayTracingShaderReflectionData& functions,
                                                     RayTracingShader::Scope scope)
{
    return scope == RayTracingShader::kLocal ? functions.localResources : functions.globalResources;
}

bool RayTracingShader::SetTexture(Scope scope, FastPropertyName name, const TextureBinding& texture, bool isWritable)
{
    const RayTracingShaderReflectionData* functions = GetUsableFunctions();
    if (!functions)
        return false;
    const Texture* object = texture.id == kNoTextureID ? nullptr : Texture::FindTextureByID(texture.id);
    // A memoryless texture isn't bound, yet the call counts as a success, and an earlier binding
    // of that name stays.
    if (object && object->IsMemoryless())
        return true;
    const RayTracingShaderResources& resources = GetResources(*functions, scope);
    const bool isOutput = HasName(resources.outputBuffers, name);
    if (isOutput && !isWritable)
    {
        ReportOnce(*this, core::Format("Attempting to bind texture \"%s\" as UAV, but the texture wasn't created with "
                                       "the UAV usage flag set!",
                                       name.GetName()));
        return false;
    }
    if (isOutput || HasName(resources.textures, name))
    {
        m_Textures[scope][name.index] = texture;
        m_Buffers[scope].erase(name.index); // outputs are one or the other
    }
    // A name that the shader doesn't have is ignored and isn't a failure.
    return true;
}

bool RayTracingShader::SetBuffer(Scope scope, FastPropertyName name, GfxBufferID buffer)
{
    const RayTracingShaderReflectionData* functions = GetUsableFunctions();
    if (!functions)
        return false;
    const RayTracingShaderResources& resources = GetResources(*functions, scope);
    if (HasName(resources.inputBuffers, name) || HasName(resources.outputBuffers, name))
    {
        m_Buffers[scope][name.index] = buffer;
        // Without this, GetTexture would go on returning the texture that the buffer has replaced.
        m_Textures[scope].erase(name.index);
    }
    return true;
}

RayTracingShader::TextureBinding RayTracingShader::GetTexture(Scope scope, FastPropertyName name) const
{
    const auto found = m_Textures[scope].find(name.index);
    // An empty binding means that no texture was set under this name, or that a buffer has
    // replaced it.
    return found == m_Textures[scope].end() ? TextureBinding() : found->second;
}

GfxBufferID RayTracingShader::GetBuffer(Scope scope, FastPropertyName name) const
{
    const auto found = m_Buffers[scope].find(name.index);
    return found == m_Buffers[scope].end() ? kNoGfxBufferID : found->second;
}

bool RayTracingShader::SetAccelerationStructure()
{
    // When there are no usable functions, GetUsableFunctions has already reported what there is to
    // report, so this message is left out. The answer is false either way.
    if (GetUsableFunctions())
        ReportOnce(*this, core::Format("Attempting to bind an invalid RayTracingAccelerationStructure to Ray Tracing "
                                       "Shader \"%s\"! Please make sure the RayTracingAccelerationStructure object is "
                                       "valid and has been built.",
                                       GetName()));
    return false;
}
