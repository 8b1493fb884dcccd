/*
 * Writes global shader state that later draws read: values go to m_Globals.sheet, keywords to
 * m_Globals.keywords. Vectors and matrices that are built into the engine go to the device's
 * parameters instead, and one command changes a keyword on a material rather than globally.
 * Textures are looked up first, either by their slot or by the kind of render target they name.
 * Arrays are read from the command stream, right behind their command.
 */
#include "Runtime/CommandBuffers/Execution/CommandBufferExecution.h"
#include "Runtime/Graphics/TextureAssets.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"

// Commands that set global shader properties.

using namespace RenderingCommands;

void CommandBufferExecution::Execute(const SetGlobalInt& command)
{
    m_Globals.sheet.SetInt(command.name, command.value);
}

void CommandBufferExecution::Execute(const SetGlobalFloat& command)
{
    m_Globals.sheet.SetFloat(command.name, command.value);
}

// Properties of the engine's own lie in the device, and not in the global sheet: shaders only look for them there.

void CommandBufferExecution::Execute(const SetGlobalVector& command)
{
    const uint32_t index = command.name.GetBuiltinIndex();
    // Both tests are needed: the name must be a built-in vector, and its index must fit the
    // device's table. Any other name falls through to the sheet.
    if (command.name.IsBuiltinVector() && index < kShaderVecCount)
        m_Device.GetBuiltinParams().SetVector(BuiltinShaderVector(index), command.value);
    else
        m_Globals.sheet.SetVector(command.name, command.value);
}

void CommandBufferExecution::Execute(const SetGlobalMatrix& command)
{
    const uint32_t index = command.name.GetBuiltinIndex();
    if (command.name.IsBuiltinMatrix() && index < kShaderMatCount)
        m_Device.GetBuiltinParams().SetMatrix(BuiltinShaderMatrix(index), command.value);
    else
        m_Globals.sheet.SetMatrix(command.name, command.value);
}

void CommandBufferExecution::Execute(const SetGlobalTexture& command)
{
    const int32_t type = command.texture.type;
    // For these two types the slot alone decides. The lookup may give null, which is then set as
    // the value, whereas a failed lookup further down leaves the old value in place.
    if (type == kRenderTargetAnyTexture || type == kRenderTargetTexture)
    {
        const Texture* const texture = m_State.GetReadTexture(command.texture.slot);
        RememberTextureAsset(texture);
        m_Globals.sheet.SetTexture(command.name, texture);
        return;
    }
    Texture* texture;
    if (!FindReadTexture(command.texture, "SetGlobalTexture", texture))
        return;
    // Render textures can be bound by one of their parts, such as colour or depth, so the element
    // matters only for them.
    if (const auto* target = dynamic_object_cast<RenderTexture>(texture))
        m_Globals.sheet.SetRenderTexture(command.name, target, RenderTextureSubElement(command.element));
    else
        m_Globals.sheet.SetTexture(command.name, texture);
}

void CommandBufferExecution::Execute(const SetGlobalBuffer& command)
{
    m_Globals.sheet.SetBuffer(command.name, command.buffer);
}

void CommandBufferExecution::Execute(const SetGlobalConstantBuffer& command)
{
    m_Globals.sheet.SetConstantBuffer(command.name, {command.buffer, command.offset, command.size});
}

template <class Command>
static void SetArray(ShaderPropertySheet& sheet, const Command& command, ShaderPropertyType type)
{
    // The values are not members of the command: they follow it in the stream, and count says how
    // many elements of the given type there are. The command must therefore be the one inside the
    // stream and not a copy.
    sheet.SetArray(command.name, type, RenderingCommandReader::GetTail(command), command.count);
}

void CommandBufferExecution::Execute(const SetGlobalFloatArray& command)
{
    SetArray(m_Globals.sheet, command, kShaderPropFloat);
}

void CommandBufferExecution::Execute(const SetGlobalVectorArray& command)
{
    SetArray(m_Globals.sheet, command, kShaderPropVector);
}

void CommandBufferExecution::Execute(const SetGlobalMatrixArray& command)
{
    SetArray(m_Globals.sheet, command, kShaderPropMatrix);
}

void CommandBufferExecution::Execute(const SetShaderKeyword& command)
{
    // Works on the keyword set that passes are applied with, so it affects draws that come later
    // in the buffer.
    GetGlobalKeywordSpace().SetKeyword(command.keyword, command.enabled, m_Globals.keywords);
}

void CommandBufferExecution::Execute(const SetMaterialKeyword& command)
{
    // Changes the material itself, so every later use of that material sees the keyword. A
    // material that is gone is skipped.
    if (Material* material = m_State.GetMaterial(command.material))
        material->SetLocalKeyword(command.keyword, command.enabled);
}
