/*
 * Carries out the compute commands of a buffer. The setters store values, textures, buffers and
 * keywords in the shader object, and a dispatch then runs one kernel with them and the global
 * properties, so a setter has to come before the dispatch that needs it. The buffer commands at
 * the end go straight to the device and touch no shader.
 */
#include "Runtime/CommandBuffers/Execution/CommandBufferExecution.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Shaders/Compute/ComputeShader.h"
#include "Runtime/Shaders/Material.h"

// Compute shaders, and the buffers that they work on. Shaders that have gone do nothing.

using namespace RenderingCommands;

// Commands hold the shader's instance ID, not a slot in the tables of m_State, so it is looked up
// anew for each command and callers must check for null.
static ComputeShader* FindShader(int32_t instanceID)
{
    return PPtr<ComputeShader>(instanceID);
}

// --- What they read ---

void CommandBufferExecution::Execute(const SetComputeParam& command)
{
    // The value is not a field of the command: its bytes lie in the command's tail, and
    // command.size tells how many there are.
    if (ComputeShader* shader = FindShader(command.shader))
        shader->SetValue(command.name, command.type, RenderingCommandReader::GetTail(command), command.size);
}

void CommandBufferExecution::Execute(const SetComputeTextureParam& command)
{
    ComputeShader* const shader = FindShader(command.shader);
    if (!shader)
        return;
    Texture* const texture = m_State.ResolveTexture(command.texture, "SetComputeTextureParam");
    TextureID textureID = texture ? texture->GetTextureID() : kNoTextureID;
    auto* const target = dynamic_object_cast<RenderTexture>(texture);
    if (target)
        target->Create();
    // Only a render texture has sub elements; for other textures the element is ignored. A missing
    // one leaves kNoTextureID, which the next block handles.
    if (target && command.element != kRenderTextureDefault)
    {
        textureID = target->GetTextureIDForElement(RenderTextureSubElement(command.element));
        if (textureID == kNoTextureID)
            LogStringOnce(core::Format("Rendering command buffer %s attempted to set a compute texture param using sub "
                                       "element (%i) of a render texture that does not have that sub element "
                                       "available. Check your render texture creation. Problem render texture has "
                                       "width %i and height %i. An error texture will be bound \n",
                                       m_State.GetBufferName().c_str(), command.element, target->GetDataWidth(),
                                       target->GetDataHeight()),
                          kError);
    }
    // Reached when the texture is null, which includes the screen, or when the sub element is
    // missing. The kernel tells which dimension it expects, and if that is unknown, the binding
    // stays as it was. The return also keeps a null texture away from the code below.
    if (textureID == kNoTextureID)
    {
        const TextureDimension wanted = shader->GetKernelTextureDimension(command.kernel, command.name);
        if (wanted != kTexDimUnknown)
            shader->SetTexture(command.kernel, command.name,
                               {GetDefaultTextureIDForDimension(wanted), wanted, 0, true});
        return;
    }
    int32_t mipLevel = command.mipLevel;
    // With 4 levels, 3 is kept, while 4 and -1 are reported and become 0. The check has to precede
    // the cast to uint8_t, which would turn -1 into 255.
    if (mipLevel < 0 || mipLevel >= texture->GetMipmapCount())
    {
        LogError("Attempting to bind MIP %d of Texture ID %d as an UAV, but the texture only has %d MIP levels!",
                 mipLevel, int(textureID), texture->GetMipmapCount());
        mipLevel = 0;
    }
    shader->SetTexture(command.kernel, command.name,
                       {textureID, texture->GetDimension(), uint8_t(mipLevel), !texture->GetEnableRandomWrite()});
}

void CommandBufferExecution::Execute(const SetComputeBufferParam& command)
{
    if (ComputeShader* shader = FindShader(command.shader))
        shader->SetBuffer(command.kernel, command.name, command.buffer);
}

void CommandBufferExecution::Execute(const SetComputeConstantBufferParam& command)
{
    if (ComputeShader* shader = FindShader(command.shader))
        shader->SetConstantBuffer(command.name, command.buffer, command.offset, command.size);
}

void CommandBufferExecution::Execute(const SetComputeParamsFromMaterial& command)
{
    ComputeShader* const shader = FindShader(command.shader);
    const Material* const material = m_State.GetMaterial(command.material);
    // The shader and the material can go independently of each other, so both are checked.
    if (shader && material)
        shader->SetProperties(command.kernel, material->GetProperties());
}

void CommandBufferExecution::Execute(const SetComputeKeyword& command)
{
    if (ComputeShader* shader = FindShader(command.shader))
        shader->GetKeywordSpace().Set(command.keyword, command.enabled, shader->GetKeywords());
}

void CommandBufferExecution::Execute(const DispatchCompute& command)
{
    ComputeShader* const shader = FindShader(command.shader);
    if (!shader)
        return;
    // An argument buffer takes precedence: the group counts then come from it, at the given
    // offset, and command.groups is ignored.
    if (command.arguments != kNoGfxBufferID)
        shader->DispatchIndirect(command.kernel, command.arguments, command.argumentsOffset, &m_Globals);
    else
        shader->Dispatch(command.kernel, command.groups[0], command.groups[1], command.groups[2], &m_Globals);
}

// --- Buffers ---

void CommandBufferExecution::Execute(const SetGraphicsBufferData& command)
{
    m_Device.UpdateBufferData(command.buffer, RenderingCommandReader::GetTail(command), command.size,
                              uint32_t(command.offset));
}

void CommandBufferExecution::Execute(const SetGraphicsBufferCounterValue& command)
{
    m_Device.SetBufferCounterValue(command.buffer, command.value);
}

void CommandBufferExecution::Execute(const CopyCounterValue& command)
{
    m_Device.CopyBufferCounter(command.source, command.destination, command.destinationOffset);
}

void CommandBufferExecution::Execute(const CopyBuffer& command)
{
    // Takes no offset or size, unlike SetGraphicsBufferData, so it cannot be used for a part of a
    // buffer.
    m_Device.CopyBuffer(command.source, command.destination);
}
