/*
 * Keeps a compute shader as it was loaded, and what scripts set on it. After a load, AwakeFromLoad
 * drops the old kernels and CreateKernels sets up new ones from the variant that suits the device;
 * their programs are made only when a dispatch or a query asks for them. Plain values and constant
 * buffers are shared by all kernels, while textures and buffers belong to one kernel and are lost
 * with it. Kernels point into the loaded variants, so they must be made anew whenever those
 * change.
 */
#include "Runtime/Shaders/Compute/ComputeShader.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GfxDeviceLevelGL.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Graphics/TextureAssets.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Shaders/Compute/ComputeProgram.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Serialize/ComputeShaderData.h"

#include <algorithm>

template <class TransferFunction>
void ComputeShader::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Variants, "variants");
    transfer.Align();
    if constexpr (TransferFunction::kIsRemapping)
        TransferUsedTextures(transfer);
}

/// Scripts give them to a kernel, and forget them.
void ComputeShader::TransferUsedTextures(PPtrRemapTransfer& transfer) const
{
    if (!transfer.HasFlag(kTransferForUnusedAssets))
        return;
    for (const Kernel& kernel : m_Kernels)
        for (const auto& [name, binding] : kernel.textures)
            if (const Texture* const texture = Texture::FindTextureByID(binding.id))
            {
                // A copy, because the binding holds a texture ID and no instance ID. Reporting the
                // texture is enough; a changed value isn't written back.
                int32_t instanceID = texture->GetInstanceID();
                transfer.RemapReference(instanceID);
            }
}
IMPLEMENT_OBJECT_TRANSFER(ComputeShader)
REGISTER_NATIVE_CLASS(ComputeShader, "Core")

ComputeShader::ComputeShader(MemLabelId label, ObjectCreationMode mode)
    : NamedObject(label, mode), m_Variants(label), m_Kernels(label), m_KeywordSpace(label), m_Keywords(label)
{
}

void ComputeShader::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    // The load may have replaced what kernel.data points to, so ReleaseKernels must not read it.
    // It has to come first, since CreateKernels appends to m_Kernels.
    ReleaseKernels();
    CreateKernels();
}

void ComputeShader::MainThreadCleanup()
{
    ReleaseKernels();
    Super::MainThreadCleanup();
}

// --- Kernels ---

const ComputeShaderPlatformVariant* ComputeShader::FindPlatformVariant(GfxDeviceType renderer, int32_t level) const
{
    // kGfxDeviceTypeCount asks for the variant of the present device, and the given level is then
    // ignored. For a named OpenGL renderer only the exact level will do; for other renderers
    // levels don't count.
    const bool isPresentDevice = renderer == kGfxDeviceTypeCount;
    if (isPresentDevice)
        renderer = GetGfxDevice()->GetRenderer();
    const bool isOpenGL =
        renderer == kGfxDeviceOpenGLCore || renderer == kGfxDeviceOpenGLES2 || renderer == kGfxDeviceOpenGLES3;
    if (isPresentDevice && isOpenGL)
        level = int32_t(GetGraphicsCaps().m_OpenGLLevel);

    // The best so far for OpenGL on the present device. If the device has level 5 and there are
    // variants for 2 and 4 of the same family, 4 is kept here. An exact match further on still
    // wins, as it returns at once.
    const ComputeShaderPlatformVariant* found = nullptr;
    for (const ComputeShaderPlatformVariant& variant : m_Variants)
    {
        if (variant.targetRenderer != renderer)
            continue;
        if (!isOpenGL || variant.targetLevel == level)
            return &variant;
        // Otherwise, the newest variant for an older version of OpenGL will do.
        if (isPresentDevice && variant.targetLevel < level &&
            IsESLevel(uint32_t(variant.targetLevel)) == IsESLevel(uint32_t(level)) &&
            (!found || variant.targetLevel > found->targetLevel))
            found = &variant;
    }
    return found;
}

void ComputeShader::CreateKernels()
{
    m_Keywords.Clear();
    m_Active = FindPlatformVariant(kGfxDeviceTypeCount, 0);
    if (!m_Active)
        return;
    // All names go into the space before the first set is bound to it below, since the kernels
    // share the space and keywords are known by their index in it.
    for (const ComputeShaderKernelParent& kernel : m_Active->kernels)
    {
        for (const core::string& name : kernel.localKeywords)
            m_KeywordSpace.FindOrAdd(name, false, m_Keywords);
        for (const core::string& name : kernel.globalKeywords)
            m_KeywordSpace.FindOrAdd(name, true, m_Keywords);
        for (const core::string& name : kernel.dynamicKeywords)
            if (const uint16_t keyword = m_KeywordSpace.Find(name); keyword != LocalKeywordSpace::kNoKeyword)
                m_KeywordSpace.SetDynamic(keyword);
    }
    m_KeywordSpace.SyncWithGlobal(GetGlobalKeywordSpace().CopyNames());

    for (const ComputeShaderKernelParent& data : m_Active->kernels)
    {
        Kernel& kernel = m_Kernels.emplace_back();
        kernel.data = &data;
        kernel.keywords.BindToSpace(m_KeywordSpace);
        for (const auto* names : {&data.localKeywords, &data.globalKeywords})
            for (const core::string& name : *names)
                m_KeywordSpace.Enable(name, kernel.keywords);
        for (const auto& [names, index] : data.variantIndices)
        {
            ShaderKeywordSet keywords;
            keywords.FromString(m_KeywordSpace, names);
            // An index past the variants is dropped, so that CreateProgram can use what it finds
            // without a check. If two entries give the same set of keywords, the later one counts.
            if (index < data.uniqueVariants.size())
                kernel.variants.insert_or_assign(std::move(keywords), index);
        }
    }
}

void ComputeShader::ReleaseKernels()
{
    GfxDevice* const device = GetGfxDevice(); // null once the engine has stopped drawing
    for (Kernel& kernel : m_Kernels)
        for (auto& [keywords, program] : kernel.programs)
        {
            // The device's objects go before the program, which holds the handles to them. Without
            // a device just the memory is freed.
            if (device)
            {
                device->DestroyComputeProgram(program->handle);
                device->DestroyComputeConstantBuffers(uint32_t(program->buffers.size()), program->buffers.data());
            }
            DeleteWithLabel(program, kMemShader);
        }
    m_Kernels.clear();
    m_Values.clear();
    m_Active = nullptr;
}

bool ComputeShader::HasKernel(FastPropertyName name) const
{
    return std::any_of(m_Kernels.begin(), m_Kernels.end(),
                       [=](const Kernel& kernel) { return kernel.data->name == name; });
}

int32_t ComputeShader::FindKernel(FastPropertyName name) const
{
    for (size_t i = 0; i < m_Kernels.size(); ++i)
        if (m_Kernels[i].data->name == name)
            return int32_t(i);
    LogErrorObject(GetInstanceID(), "Kernel '%s' not found", name.GetName());
    return -1;
}

// Finding out means creating the program, which a later dispatch with the same keywords then
// reuses. False is a normal answer here, so what the device lacks isn't logged.
bool ComputeShader::IsSupported(int32_t kernel)
{
    if (uint32_t(kernel) >= GetKernelCount())
        return false;
    const Program* const program = GetProgram(uint32_t(kernel), GetGlobalShaderProperties(), false);
    return program && program->handle;
}

// Also works for a program that the device can't run, because CreateProgram copies the kernel's
// data before it checks the device. On failure, size is left as it was.
bool ComputeShader::GetKernelThreadGroupSizes(int32_t kernel, ComputeThreadGroupSize& size)
{
    if (uint32_t(kernel) >= GetKernelCount())
        return false;
    const Program* const program = GetProgram(uint32_t(kernel), GetGlobalShaderProperties(), true);
    if (program)
        size = program->kernel.threadGroupSize;
    return program != nullptr;
}

// Looks only at textures that are read. Those that are written are among outBuffers and give
// kTexDimUnknown, like a bad index.
TextureDimension ComputeShader::GetKernelTextureDimension(int32_t kernel, FastPropertyName name)
{
    const Program* const program =
        uint32_t(kernel) < GetKernelCount() ? GetProgram(uint32_t(kernel), GetGlobalShaderProperties(), true) : nullptr;
    if (program)
        for (const ComputeShaderResource& texture : program->kernel.textures)
            if (texture.name == name)
                return texture.texDimension;
    return kTexDimUnknown;
}

void ComputeShader::SyncKeywordSpaces(const dynamic_array<core::string>& globalNames)
{
    for (ComputeShader* shader : FindAllObjects<ComputeShader>())
        shader->m_KeywordSpace.SyncWithGlobal(globalNames);
}

// --- Values ---

void ComputeShader::SetValue(FastPropertyName name, ComputeValue::Type type, const void* data, size_t size)
{
    ComputeValue& value = m_Values[name.index];
    value.type = type;
    // The bits are copied as they are, and WriteComputeParam converts them later. The list grows
    // but doesn't shrink: after 4 floats, setting 2 replaces the first two and leaves the others.
    const size_t count = size / sizeof(uint32_t);
    if (value.words.size() < count)
        value.words.resize(count);
    std::copy_n(static_cast<const uint32_t*>(data), count, value.words.data());
}

void ComputeShader::SetConstantBuffer(FastPropertyName name, GfxBufferID buffer, uint32_t offset, uint32_t size)
{
    m_ConstantBuffers[name.index] = {buffer, offset, size};
}

bool ComputeShader::SetTexture(int32_t kernel, FastPropertyName name, const TextureBinding& texture)
{
    if (uint32_t(kernel) >= GetKernelCount())
        return false;
    const Texture* const object = texture.id == kNoTextureID ? nullptr : Texture::FindTextureByID(texture.id);
    RememberTextureAsset(object);
    // A memoryless texture isn't bound, and what the kernel had under that name stays.
    if (!object || !object->IsMemoryless())
        m_Kernels[kernel].textures[name.index] = texture;
    return true;
}

bool ComputeShader::SetBuffer(int32_t kernel, FastPropertyName name, GfxBufferID buffer)
{
    if (uint32_t(kernel) >= GetKernelCount())
    {
        LogErrorObject(GetInstanceID(), "Kernel index (%i) out of range", kernel);
        return false;
    }
    m_Kernels[kernel].buffers[name.index] = buffer;
    return true;
}

// Values and constant buffers from the sheet go to the whole shader, and only textures and buffers
// to the given kernel.
void ComputeShader::SetProperties(int32_t kernel, const ShaderPropertySheet& sheet)
{
    const auto forEach = [&](ShaderPropertyType type, const auto& function)
    {
        for (uint32_t i = 0; i < sheet.GetPropertyCount(type); ++i)
            if (const ShaderProperty property = sheet.GetProperty(i, type))
                function(property);
    };
    const auto setValues = [&](ShaderPropertyType from, ComputeValue::Type to, size_t size)
    {
        // SetValue takes bytes: a property with 3 vectors passes 3 * 16 = 48, which become 12
        // words.
        forEach(from, [&](const ShaderProperty& property)
                { SetValue(property.name, to, property.data, property.count * size); });
    };
    setValues(kShaderPropFloat, ComputeValue::kFloat, sizeof(float));
    setValues(kShaderPropInt, ComputeValue::kInt, sizeof(int32_t));
    setValues(kShaderPropVector, ComputeValue::kVector, sizeof(Vector4f));
    setValues(kShaderPropMatrix, ComputeValue::kMatrix, sizeof(Matrix4x4f));
    forEach(kShaderPropTexture,
            [&](const ShaderProperty& property)
            {
                // The dimension comes from the texture itself, not from the sheet. A texture that
                // can't be found is passed over, so the kernel's earlier binding stays.
                const TextureID id = static_cast<const TexturePropertyValue*>(property.data)->binding.textureID;
                if (const Texture* const texture = Texture::FindTextureByID(id))
                    SetTexture(kernel, property.name, {id, texture->GetDimension()});
            });
    forEach(kShaderPropBuffer, [&](const ShaderProperty& property)
            { SetBuffer(kernel, property.name, *static_cast<const GfxBufferID*>(property.data)); });
    forEach(kShaderPropConstantBuffer, [&](const ShaderProperty& property)
            { m_ConstantBuffers[property.name.index] = *static_cast<const ConstantBufferBinding*>(property.data); });
}
