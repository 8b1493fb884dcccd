/*
 * Turns calls such as a draw, a blit or a dispatch into records at the end of a byte stream, which
 * RenderingCommandReader can later go through by kind. What a record should not hold by itself
 * goes into tables beside the stream, mostly as instance IDs, and the record keeps the index of
 * the entry. A typical Add method therefore fetches the writable commands once, fills the tables,
 * and appends the record last. Copied buffers share one RecordedCommands by reference count, and
 * CopyCommands and Clear are where a buffer parts from it. The order of calls is kept in the
 * stream, and it matters: view matrices belong to the draws recorded after them.
 */
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"

#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GraphicsFence.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Shaders/Material.h"

#include <algorithm>

using namespace RenderingCommands;

RenderingCommandBuffer::RenderingCommandBuffer(MemLabelId label)
    : SharedObject(label)
    , m_Label(label)
    , m_Commands(NewWithLabel<RecordedCommands>(label, label))
    , m_Name("Unnamed command buffer")
{
}

// Shares the recorded commands instead of copying them, so the cost does not depend on how much
// was recorded.
RenderingCommandBuffer::RenderingCommandBuffer(const RenderingCommandBuffer& source, MemLabelId label)
    : SharedObject(label)
    , m_Label(label)
    , m_Commands(source.m_Commands)
    , m_Name(source.m_Name)
    , m_ExecutionFlags(source.m_ExecutionFlags)
{
    // The initializer copied just the pointer. The destructor releases it once for each buffer, so
    // this buffer needs a reference of its own.
    m_Commands->AddRef();
}

RenderingCommandBuffer::~RenderingCommandBuffer()
{
    m_Commands->Release();
}

// Gives this buffer commands of its own with the same contents. Other holders keep the old ones,
// unchanged.
void RenderingCommandBuffer::CopyCommands()
{
    // The copy must be complete before the release below: ours may turn out to be the last
    // reference, and then the source is destroyed.
    auto* const copy = NewWithLabel<RecordedCommands>(m_Label, *m_Commands, m_Label);
    m_Commands->Release();
    m_Commands = copy;
}

void RenderingCommandBuffer::Clear()
{
    // With no other holder the tables can be emptied in place and their memory used again.
    // Otherwise a copy of the buffer, or an execution, may still read them, so they are left as
    // they are and this buffer starts with new ones.
    if (m_Commands->IsOnlyReference())
        m_Commands->Clear();
    else
    {
        m_Commands->Release();
        m_Commands = NewWithLabel<RecordedCommands>(m_Label, m_Label);
    }
    // Flags belong to one recording. After this they have to be set again, which SetExecutionFlags
    // allows as the buffer is empty.
    m_ExecutionFlags = 0;
    m_TextureStackCompletions = nullptr;
}

// Flags can be set just while nothing is recorded. Later calls change nothing and return false, so
// that the flags hold for the whole recording.
bool RenderingCommandBuffer::SetExecutionFlags(uint32_t flags)
{
    if (!IsEmpty())
        return false;
    m_ExecutionFlags = flags;
    return true;
}

// --- The tables. Each command has entries of its own. ---

namespace
{
// Returns the index of the new entry, the first being 0. Equal entries are not merged: two draws
// with one material get two slots, say 4 and 5.
template <class T>
uint32_t AddEntry(dynamic_array<T>& table, const T& entry)
{
    table.push_back(entry);
    return uint32_t(table.size() - 1);
}

// Puts the instance ID in the table, not the pointer, so a record does not depend on the
// material's address.
uint32_t AddMaterial(RecordedCommands& commands, const Material* material)
{
    return AddEntry(commands.materials, Object::PointerToID(material));
}

// Splits a key in two: the instance ID goes to the table, the type and the name stay in the slot.
// A temporary texture with key {-4, 17, 0} as the sixth entry leaves 0 in the table and gives the
// slot {5, -4, 17}.
TextureSlot AddReadTexture(RecordedCommands& commands, const RenderTargetKey& key)
{
    return {AddEntry(commands.readTextures, key.instanceID), key.type, key.nameID};
}

// Like AddReadTexture, but the index is one of targetTextures. The two tables count separately, so
// a slot has meaning just together with the table it came from.
TextureSlot AddTarget(RecordedCommands& commands, const RenderTargetKey& key)
{
    return {AddEntry(commands.targetTextures, key.instanceID), key.type, key.nameID};
}

// Takes over the caller's reference to the sheet, which must be one that the caller owns, as after
// NewWithLabel.
uint32_t AddProperties(RecordedCommands& commands, ShaderPropertySheet* sheet)
{
    commands.properties.emplace_back(sheet);
    // The entry above holds the sheet by now, so this gives up the reference from its creation.
    // Released before that, the sheet would be destroyed.
    sheet->Release();
    return uint32_t(commands.properties.size() - 1);
}

// Copies the sheet, so the caller may change or free its own right after recording. Without a
// source no entry is made, and the index is kNoPropertySheet, which readers must check before they
// look into the table.
uint32_t CopyProperties(RecordedCommands& commands, const ShaderPropertySheet* source, MemLabelId label)
{
    if (!source)
        return kNoPropertySheet;
    auto* const sheet = NewWithLabel<ShaderPropertySheet>(label, label);
    sheet->CopyPropertiesFrom(*source);
    return AddProperties(commands, sheet);
}

// Goes by the type alone. A texture given by its instance ID does not count, even if the camera
// happens to draw into it.
bool IsCameraTarget(const RenderTargetKey& texture)
{
    return texture.type == kBuiltinRTCurrentActive || texture.type == kBuiltinRTCameraTarget;
}
} // namespace

// --- Draws ---

void RenderingCommandBuffer::AddDrawRenderer(const Renderer& renderer, const Material* material, int32_t subMesh,
                                             int32_t pass)
{
    // Sub-meshes count from 0: with 2 materials, 1 passes and 2 is refused. The test comes before
    // the tables are touched, so a refused draw leaves no entries behind. Renderers without
    // property blocks per material are not checked here.
    if (renderer.HasPropertyBlockPerMaterial() && subMesh >= renderer.GetMaterialCount())
    {
        LogStringOnce(
            core::Format("CommandBuffer.DrawRenderer has per material custom properties. submeshIndex is %d but "
                         "renderer only contains %d materials. Skipping rendering",
                         subMesh, renderer.GetMaterialCount()),
            kError);
        return;
    }
    // The same reference serves for the tables and the stream, so the indices and the record that
    // uses them end up in the same RecordedCommands.
    RecordedCommands& commands = GetWritableCommands();
    const uint32_t slot = AddMaterial(commands, material);
    // The entry lists the draw with its renderer, and 0 for the mesh; the mesh draws below do the
    // reverse. The record gets the entry's index, so the two can be matched later.
    const uint32_t draw = AddEntry(commands.draws, {renderer.GetInstanceID(), 0, slot, false});
    // The pass is narrowed to a signed type, so a pass of -1 is still -1 in the record.
    commands.Append<DrawRenderer>() = {slot, uint16_t(subMesh), int16_t(pass), draw};
}

void RenderingCommandBuffer::AddDrawMesh(const Matrix4x4f& matrix, const Mesh* mesh, const Material* material,
                                         int32_t subMesh, int32_t pass, const ShaderPropertySheet* properties)
{
    RecordedCommands& commands = GetWritableCommands();
    const uint32_t slot = AddMaterial(commands, material);
    const uint32_t sheet = CopyProperties(commands, properties, m_Label);
    const uint32_t draw = AddEntry(commands.draws, {0, Object::PointerToID(mesh), slot, false});
    commands.Append<DrawMesh>() = {matrix, slot, uint16_t(subMesh), int16_t(pass), sheet, draw};
}

// Records one draw for many instances. The matrices travel as an array in the property sheet, and
// the record itself has no count of instances.
void RenderingCommandBuffer::AddDrawMeshInstanced(const Mesh* mesh, int32_t subMesh, const Material* material,
                                                  int32_t pass, std::span<const Matrix4x4f> matrices,
                                                  const ShaderPropertySheet* properties)
{
    static const FastPropertyName s_ObjectToWorld("quarn_ObjectToWorldArray");
    RecordedCommands& commands = GetWritableCommands();
    // Unlike the other draws, this one needs a sheet even when the caller has no properties,
    // because the matrices have to go somewhere.
    auto* const sheet = NewWithLabel<ShaderPropertySheet>(m_Label, m_Label);
    if (properties)
        sheet->CopyPropertiesFrom(*properties);
    // Set after the caller's properties are copied, so that an array of the same name among those
    // cannot take the place of the matrices.
    sheet->SetArray(s_ObjectToWorld, kShaderPropMatrix, matrices.data(), uint32_t(matrices.size()));
    const uint32_t slot = AddMaterial(commands, material);
    const uint32_t draw = AddEntry(commands.draws, {0, Object::PointerToID(mesh), slot, true});
    // AddProperties also gives up our reference to the sheet. It changes the table of sheets but
    // not the stream, so it can stand in the same statement as Append without moving the new
    // record.
    commands.Append<DrawMeshInstanced>() = {slot, uint16_t(subMesh), int16_t(pass), AddProperties(commands, sheet),
                                            draw};
}

// Here the number of instances is in the record, and no matrices are added to the sheet. The draw
// is listed with isInstanced false, which is true just for draws that bring their own array of
// matrices.
void RenderingCommandBuffer::AddDrawMeshInstancedProcedural(const Mesh* mesh, int32_t subMesh, const Material* material,
                                                            int32_t pass, int32_t instanceCount,
                                                            const ShaderPropertySheet* properties)
{
    RecordedCommands& commands = GetWritableCommands();
    const uint32_t slot = AddMaterial(commands, material);
    const uint32_t sheet = CopyProperties(commands, properties, m_Label);
    const uint32_t draw = AddEntry(commands.draws, {0, Object::PointerToID(mesh), slot, false});
    commands.Append<DrawMeshInstancedProcedural>() = {slot, uint16_t(subMesh), int16_t(pass), instanceCount, sheet,
                                                      draw};
}

// The record names a buffer and an offset for the arguments instead of a count. Just the buffer's
// ID is kept; its contents are not copied while recording.
void RenderingCommandBuffer::AddDrawMeshInstancedIndirect(const Mesh* mesh, int32_t subMesh, const Material* material,
                                                          int32_t pass, GfxBufferID arguments, uint32_t argumentsOffset,
                                                          const ShaderPropertySheet* properties)
{
    RecordedCommands& commands = GetWritableCommands();
    const uint32_t slot = AddMaterial(commands, material);
    const uint32_t sheet = CopyProperties(commands, properties, m_Label);
    const uint32_t draw = AddEntry(commands.draws, {0, Object::PointerToID(mesh), slot, false});
    commands.Append<DrawMeshInstancedIndirect>() = {
        slot, uint16_t(subMesh), int16_t(pass), arguments, argumentsOffset, sheet, draw};
}

// There is no renderer or mesh to list, so no entry is made in draws. These draws therefore do not
// move the index that a change of view matrices is recorded with.
void RenderingCommandBuffer::AddDrawProcedural(const Matrix4x4f& matrix, const Material* material, int32_t pass,
                                               GfxPrimitiveType topology, uint32_t vertexCount, uint32_t instanceCount,
                                               const ShaderPropertySheet* properties)
{
    RecordedCommands& commands = GetWritableCommands();
    const uint32_t slot = AddMaterial(commands, material);
    const uint32_t sheet = CopyProperties(commands, properties, m_Label);
    commands.Append<DrawProcedural>() = {matrix, slot, pass, topology, vertexCount, instanceCount, sheet};
}

void RenderingCommandBuffer::AddDrawProceduralIndexed(GfxBufferID indexBuffer, const Matrix4x4f& matrix,
                                                      const Material* material, int32_t pass, GfxPrimitiveType topology,
                                                      uint32_t indexCount, uint32_t instanceCount,
                                                      const ShaderPropertySheet* properties)
{
    RecordedCommands& commands = GetWritableCommands();
    const uint32_t slot = AddMaterial(commands, material);
    const uint32_t sheet = CopyProperties(commands, properties, m_Label);
    // The inner braces are the record of a draw without indices, with the index count in place of
    // the vertex count.
    commands.Append<DrawProceduralIndexed>() = {indexBuffer,
                                                {matrix, slot, pass, topology, indexCount, instanceCount, sheet}};
}

void RenderingCommandBuffer::AddDrawProceduralIndirect(const Matrix4x4f& matrix, const Material* material, int32_t pass,
                                                       GfxPrimitiveType topology, GfxBufferID arguments,
                                                       uint32_t argumentsOffset, const ShaderPropertySheet* properties)
{
    RecordedCommands& commands = GetWritableCommands();
    const uint32_t slot = AddMaterial(commands, material);
    const uint32_t sheet = CopyProperties(commands, properties, m_Label);
    commands.Append<DrawProceduralIndirect>() = {matrix, slot, pass, topology, arguments, argumentsOffset, sheet};
}

void RenderingCommandBuffer::AddDrawProceduralIndexedIndirect(GfxBufferID indexBuffer, const Matrix4x4f& matrix,
                                                              const Material* material, int32_t pass,
                                                              GfxPrimitiveType topology, GfxBufferID arguments,
                                                              uint32_t argumentsOffset,
                                                              const ShaderPropertySheet* properties)
{
    RecordedCommands& commands = GetWritableCommands();
    const uint32_t slot = AddMaterial(commands, material);
    const uint32_t sheet = CopyProperties(commands, properties, m_Label);
    commands.Append<DrawProceduralIndexedIndirect>() = {
        indexBuffer, {matrix, slot, pass, topology, arguments, argumentsOffset, sheet}};
}

// --- Targets ---

void RenderingCommandBuffer::AddSetRenderTarget(const RenderTargetIdentifier& target, const Actions& color,
                                                const Actions& depth)
{
    RecordedCommands& commands = GetWritableCommands();
    // The target is cut down to its key here, and its part goes into the record below. The surface
    // pointer is left out on purpose, since it may not outlive the recording.
    const TextureSlot slot = AddTarget(commands, target);
    commands.Append<SetRenderTarget>() = {slot, target.part, color.load, color.store, depth.load, depth.store, 0};
}

void RenderingCommandBuffer::AddSetRTBuffers(std::span<const RenderTargetIdentifier> colors,
                                             std::span<const int32_t> colorLoad, std::span<const int32_t> colorStore,
                                             const RenderTargetIdentifier& depth, const Actions& depthActions,
                                             const RenderTargetPart& part, uint32_t flags)
{
    RecordedCommands& commands = GetWritableCommands();
    SetRTBuffers command = {};
    // Colours beyond the supported number are dropped without a message, which keeps the loop
    // within the fixed arrays of the record.
    command.colorCount = int32_t(std::min<size_t>(colors.size(), kMaxSupportedRenderTargets));
    // Unused entries must not stay 0, as 0 could pass for the name of a shader property, while -1
    // means none. Their slots do stay 0, which is a valid index, so readers have to stop at
    // colorCount.
    std::fill_n(command.colorTypes, kMaxSupportedRenderTargets, -1);
    std::fill_n(command.colorNameIDs, kMaxSupportedRenderTargets, -1);
    for (int32_t i = 0; i < command.colorCount; ++i)
    {
        const TextureSlot color = AddTarget(commands, colors[i]);
        command.colorSlots[i] = color.slot;
        command.colorTypes[i] = color.type;
        command.colorNameIDs[i] = color.nameID;
        // The lists of actions may be shorter than the list of colours. With 3 colours and 1 load
        // action, the second and third get kGfxLoad, and likewise kGfxStore, so their contents are
        // kept.
        command.colorLoad[i] = size_t(i) < colorLoad.size() ? GfxLoadAction(colorLoad[i]) : kGfxLoad;
        command.colorStore[i] = size_t(i) < colorStore.size() ? GfxStoreAction(colorStore[i]) : kGfxStore;
    }
    // The depth target gets an entry even when it names no texture. It follows the colours: with 2
    // colours and an empty table, they have slots 0 and 1, and depth has 2.
    command.depth = AddTarget(commands, depth);
    command.part = part;
    command.depthLoad = depthActions.load;
    command.depthStore = depthActions.store;
    command.flags = flags;
    commands.Append<SetRTBuffers>() = command;
}

void RenderingCommandBuffer::AddSetRandomWriteTarget(int32_t index, const RenderTargetIdentifier& target)
{
    RecordedCommands& commands = GetWritableCommands();
    const TextureSlot slot = AddTarget(commands, target);
    commands.Append<SetRandomWriteTargetTexture>() = {index, slot};
}

void RenderingCommandBuffer::AddSetRandomWriteTarget(int32_t index, const GraphicsBuffer* buffer, bool keepsCounter)
{
    // A missing buffer, or one with no graphics buffer behind it, records nothing, and the caller
    // is not told. Whether the buffer has a counter is settled now, not when the command is
    // executed.
    if (buffer && buffer->GetBufferID() != kNoGfxBufferID)
        Add<SetRandomWriteTargetBuffer>(index, keepsCounter, buffer->HasCounter(), buffer->GetBufferID());
}

// --- Textures ---

void RenderingCommandBuffer::AddGetTemporaryRT(FastPropertyName name, const RenderTextureDesc& desc,
                                               TextureFilterMode filterMode, bool isForPresentEyes)
{
    // The reference points into the stream, so it may be used just until the next Append, which
    // can move the memory.
    GetTemporaryRT& command = GetWritableCommands().Append<GetTemporaryRT>();
    command = {name, desc, filterMode, isForPresentEyes};
    // Set in the recorded description, as the caller's is constant and stays as it was.
    command.desc.flags |= kRTFlagCreatedFromScript;
}

void RenderingCommandBuffer::AddCopyTexture(const RenderTargetKey& source, const int32_t (&sourceValues)[6],
                                            const RenderTargetKey& destination, const int32_t (&destinationValues)[4],
                                            int32_t mode)
{
    RecordedCommands& commands = GetWritableCommands();
    // Both textures go to the table of read textures, the destination too, so targetTextures does
    // not tell of this write. The source is added first and has the lower slot.
    const TextureSlot from = AddReadTexture(commands, source), to = AddReadTexture(commands, destination);
    // The names give the order that callers must fill the arrays in. The destination has no size
    // of its own: the width and height of the source region serve for both.
    const auto& [element, mip, x, y, width, height] = sourceValues;
    const auto& [toElement, toMip, toX, toY] = destinationValues;
    commands.Append<CopyTexture>() = {from, element, mip, x, y, width, height, to, toElement, toMip, toX, toY, mode};
}

void RenderingCommandBuffer::AddConvertTexture(const RenderTargetKey& source, int32_t sourceElement,
                                               const RenderTargetKey& destination, int32_t destinationElement)
{
    RecordedCommands& commands = GetWritableCommands();
    const TextureSlot from = AddReadTexture(commands, source), to = AddReadTexture(commands, destination);
    commands.Append<ConvertTexture>() = {from.slot, sourceElement, to.slot, destinationElement};
}

void RenderingCommandBuffer::AddBlit(const RenderTargetKey& source, const RenderTargetKey& destination,
                                     const Material* material, int32_t pass, const Vector2f& scale,
                                     const Vector2f& offset, int32_t sourceSlice, int32_t destinationSlice)
{
    RecordedCommands& commands = GetWritableCommands();
    // Just the source counts, since this is about reading the camera's target. The flag gathers
    // over many commands, hence |= and not a plain assignment, which would lose an earlier true.
    m_UsesCameraTarget |= IsCameraTarget(source);
    // Source and destination go to different tables, so both slots can have the same number and
    // still mean different textures.
    const TextureSlot from = AddReadTexture(commands, source), to = AddTarget(commands, destination);
    const uint32_t slot = AddMaterial(commands, material);
    commands.Append<Blit>() = {from, to, slot, int16_t(pass), scale, offset, sourceSlice, destinationSlice};
}

void RenderingCommandBuffer::AddGenerateMips(const RenderTargetKey& texture)
{
    RecordedCommands& commands = GetWritableCommands();
    const TextureSlot slot = AddTarget(commands, texture);
    commands.Append<GenerateMips>() = {slot};
}

void RenderingCommandBuffer::AddResolveAntiAliasedSurface(const RenderTexture* source, const RenderTexture* destination)
{
    // The IDs are in the record itself, so neither texture table has entries for this command.
    Add<ResolveAntiAliasedSurface>(Object::PointerToID(source), Object::PointerToID(destination));
}

void RenderingCommandBuffer::AddIncrementUpdateCount(const RenderTargetKey& texture)
{
    RecordedCommands& commands = GetWritableCommands();
    const TextureSlot slot = AddReadTexture(commands, texture);
    commands.Append<IncrementUpdateCount>() = {slot};
}

void RenderingCommandBuffer::AddSetShadowSamplingMode(const RenderTargetKey& texture, ShadowSamplingMode mode)
{
    RecordedCommands& commands = GetWritableCommands();
    const TextureSlot slot = AddTarget(commands, texture);
    commands.Append<SetShadowSamplingMode>() = {slot, mode};
}

void RenderingCommandBuffer::AddSwitchIntoFastMemory(const RenderTargetKey& texture, uint32_t flags, float residency,
                                                     bool copiesContents)
{
    RecordedCommands& commands = GetWritableCommands();
    const TextureSlot slot = AddTarget(commands, texture);
    commands.Append<SwitchIntoFastMemory>() = {slot, flags, residency, copiesContents};
}

void RenderingCommandBuffer::AddSwitchOutOfFastMemory(const RenderTargetKey& texture, bool copiesContents)
{
    RecordedCommands& commands = GetWritableCommands();
    const TextureSlot slot = AddTarget(commands, texture);
    commands.Append<SwitchOutOfFastMemory>() = {slot, copiesContents};
}

void RenderingCommandBuffer::AddProcessVTFeedback(const RenderTargetKey& texture, uint32_t resolver, int32_t slice,
                                                  int32_t mip, int32_t x, int32_t width, int32_t y, int32_t height)
{
    RecordedCommands& commands = GetWritableCommands();
    const TextureSlot slot = AddTarget(commands, texture);
    // Each start is followed by its extent: x, width, y, height. All four are of one type, so the
    // compiler would not notice a mix-up with the usual order.
    commands.Append<ProcessVTFeedback>() = {slot, resolver, slice, mip, x, width, y, height};
}

// --- Shader properties, compute shaders, buffers ---

void RenderingCommandBuffer::AddSetGlobalTexture(FastPropertyName name, const RenderTargetKey& texture, int32_t element)
{
    RecordedCommands& commands = GetWritableCommands();
    m_UsesCameraTarget |= IsCameraTarget(texture);
    const TextureSlot slot = AddReadTexture(commands, texture);
    commands.Append<SetGlobalTexture>() = {name, slot, element};
}

/// A command with its tail.
template <class Command>
static void AppendWithData(RecordedCommands& commands, const Command& command, const void* data)
{
    const size_t size = command.GetTailSize();
    Command& appended = commands.Append<Command>(size);
    appended = command;
    // An empty span may have a null pointer, which memcpy must not be given even for 0 bytes.
    if (size > 0)
        memcpy(&appended + 1, data, size);
}

void RenderingCommandBuffer::AddSetGlobalFloatArray(FastPropertyName name, std::span<const float> values)
{
    // The record has the number of values, not of bytes. Three floats give a count of 3 and a tail
    // of 12 bytes.
    AppendWithData<SetGlobalFloatArray>(GetWritableCommands(), {{name, uint32_t(values.size())}}, values.data());
}

void RenderingCommandBuffer::AddSetGlobalVectorArray(FastPropertyName name, std::span<const Vector4f> values)
{
    AppendWithData<SetGlobalVectorArray>(GetWritableCommands(), {{name, uint32_t(values.size())}}, values.data());
}

void RenderingCommandBuffer::AddSetGlobalMatrixArray(FastPropertyName name, std::span<const Matrix4x4f> values)
{
    AppendWithData<SetGlobalMatrixArray>(GetWritableCommands(), {{name, uint32_t(values.size())}}, values.data());
}

void RenderingCommandBuffer::AddSetMaterialKeyword(const Material* material, uint32_t keyword, bool enabled)
{
    RecordedCommands& commands = GetWritableCommands();
    const uint32_t slot = AddMaterial(commands, material);
    commands.Append<SetMaterialKeyword>() = {slot, uint16_t(keyword), enabled};
}

void RenderingCommandBuffer::AddSetComputeParam(int32_t shader, FastPropertyName name, ComputeValue::Type type,
                                                const void* data, size_t size)
{
    // Here the size is in bytes, and the type tells the reader what they are.
    AppendWithData<SetComputeParam>(GetWritableCommands(), {shader, name, type, uint32_t(size)}, data);
}

void RenderingCommandBuffer::AddSetComputeParamsFromMaterial(int32_t shader, int32_t kernel, const Material* material)
{
    RecordedCommands& commands = GetWritableCommands();
    const uint32_t slot = AddMaterial(commands, material);
    commands.Append<SetComputeParamsFromMaterial>() = {shader, kernel, slot};
}

void RenderingCommandBuffer::AddDispatchCompute(int32_t shader, int32_t kernel, int32_t x, int32_t y, int32_t z)
{
    // Direct and indirect dispatches share one kind of record. Having no arguments buffer marks
    // the direct one, whose group counts are in the record.
    GetWritableCommands().Append<DispatchCompute>() = {shader, kernel, {x, y, z}, kNoGfxBufferID, 0};
}

void RenderingCommandBuffer::AddDispatchComputeIndirect(int32_t shader, int32_t kernel, GfxBufferID arguments,
                                                        uint32_t argumentsOffset)
{
    // The group counts stay 0, as they come from the buffer. Given kNoGfxBufferID, this would
    // record the same as a direct dispatch of 0 groups, apart from the offset.
    GetWritableCommands().Append<DispatchCompute>() = {shader, kernel, {}, arguments, argumentsOffset};
}

void RenderingCommandBuffer::AddSetGraphicsBufferData(GfxBufferID buffer, const void* data, size_t size, size_t offset)
{
    // Without a buffer, data or a size there is nothing to upload, and no command is recorded.
    // This also keeps null data away from the copy of the tail.
    if (buffer != kNoGfxBufferID && data && size > 0)
        AppendWithData<SetGraphicsBufferData>(GetWritableCommands(), {buffer, size, offset}, data);
}

void RenderingCommandBuffer::AddSetGraphicsBufferCounterValue(const GraphicsBuffer* buffer, uint32_t value)
{
    if (buffer && buffer->GetBufferID() != kNoGfxBufferID && buffer->HasCounter())
        Add<SetGraphicsBufferCounterValue>(buffer->GetBufferID(), value);
}

void RenderingCommandBuffer::AddCopyCounterValue(const GraphicsBuffer* source, const GraphicsBuffer* destination,
                                                 uint32_t destinationOffset)
{
    // Just the source needs a counter. The destination receives the value as ordinary data, so
    // having a buffer is enough for it.
    if (!source || !destination || !source->HasCounter() || source->GetBufferID() == kNoGfxBufferID ||
        destination->GetBufferID() == kNoGfxBufferID)
        return;
    // A warning only: with an offset of 6 the remainder is 2, the message is logged, and the
    // command is recorded with that offset all the same.
    if (destinationOffset % sizeof(uint32_t) != 0)
        LogWarning("dstOffsetBytes must be a multiple of 4");
    Add<CopyCounterValue>(source->GetBufferID(), destination->GetBufferID(), destinationOffset);
}

// --- Matrices ---

void RenderingCommandBuffer::AddSetViewProjectionMatrices(const Matrix4x4f* view, const Matrix4x4f* projection)
{
    SetViewProjectionMatrices command = {};
    // Either matrix may be left out. The flags tell an absent one from a given one, as its place
    // in the record is merely zeroed.
    command.hasProjection = projection != nullptr;
    command.hasView = view != nullptr;
    if (projection)
        command.projection = *projection;
    if (view)
        command.view = *view;
    RecordedCommands& commands = GetWritableCommands();
    // The present number of draws is the index that the next one will get. After 3 draws firstDraw
    // is 3, so draws 0 to 2 are not affected. Two changes without a draw between them have the
    // same firstDraw, so their order in the table counts.
    commands.viewChanges.push_back({uint32_t(commands.draws.size()), command});
    commands.Append<SetViewProjectionMatrices>() = command;
}

void RenderingCommandBuffer::AddSetLateLatchProjectionMatrices(std::span<const Matrix4x4f, 2> matrices)
{
    // The span has a fixed extent, so the count is 2 in each such record.
    AppendWithData<SetLateLatchProjectionMatrices>(GetWritableCommands(), {uint32_t(matrices.size())}, matrices.data());
}

// --- Fences and read-backs ---

GraphicsFence* RenderingCommandBuffer::AddCreateGPUFence(uint32_t type, uint32_t stage)
{
    GraphicsFence* const fence = GPUFencePool::CreateFence();
    // Without a fence nothing is recorded, and callers must be ready for null.
    if (!fence)
        return nullptr;
    // This reference belongs to the list of fences. It keeps the pointer in the record valid,
    // whatever the caller does with the one returned.
    fence->AddRef();
    GetWritableCommands().fences.push_back(fence);
    Add<CreateGPUFence>(fence, type, stage);
    return fence;
}

void RenderingCommandBuffer::AddWaitOnGPUFence(GraphicsFence& fence, uint32_t stage)
{
    // Each wait takes a reference and adds an entry, even for a fence already in the list, so
    // references and entries stay equal in number.
    fence.AddRef();
    GetWritableCommands().fences.push_back(&fence);
    GetWritableCommands().Append<WaitOnGPUFence>() = {&fence, 0, stage};
}

// Stores what a read-back needs to report its result, and returns the part that goes into the
// record: the index of the callback, and the destination.
static RenderingCommands::ReadbackReceiver AddReceiver(RecordedCommands& commands,
                                                       const RenderingCommandBuffer::ReadbackReceiver& receiver)
{
    // The strong handle keeps the garbage collector from freeing the callback while just this
    // recording refers to it. It is acquired within the table's entry, which owns it from then on.
    commands.callbacks.emplace_back().AcquireStrong(receiver.callback);
    // The destination is copied by value, so the pointer need not stay valid after the call. A
    // null one becomes an empty description.
    return {uint32_t(commands.callbacks.size() - 1),
            receiver.destination ? *receiver.destination : ReadbackNativeArrayData()};
}

void RenderingCommandBuffer::AddRequestAsyncReadback(GfxBufferID buffer, uint64_t bufferSize, uint64_t size,
                                                     uint64_t offset, const ReadbackReceiver& receiver)
{
    RecordedCommands& commands = GetWritableCommands();
    const RenderingCommands::ReadbackReceiver added = AddReceiver(commands, receiver);
    commands.Append<RequestBufferAsyncReadback>() = {buffer, bufferSize, size, offset, added};
}

void RenderingCommandBuffer::AddRequestAsyncReadback(const Texture& texture, const TextureRegion& region,
                                                     GraphicsFormat format, const ReadbackReceiver& receiver)
{
    RecordedCommands& commands = GetWritableCommands();
    const RenderingCommands::ReadbackReceiver added = AddReceiver(commands, receiver);
    // The texture is recorded by its ID, directly in the record and not through the table of read
    // textures.
    commands.Append<RequestTextureAsyncReadback>() = {texture.GetInstanceID(), region, format, added};
}

void RenderingCommandBuffer::AddRequestAsyncReadbackNative(const GraphicsBuffer& buffer, uint32_t size, uint32_t offset,
                                                           NativeReadbackCallback callback, uint64_t firstWord,
                                                           uint64_t secondWord)
{
    // The callback here is native and goes into the record with its two words, so no handle is
    // needed and callbacks gets no entry. The first size is that of the whole buffer, worked out
    // now: 100 elements of 16 bytes give 1600. The size and offset to read follow it.
    GetWritableCommands().Append<RequestAsyncReadbackNative>() = {
        buffer.GetBufferID(),   uint32_t(buffer.GetCount() * buffer.GetStride()), size, offset, callback,
        {firstWord, secondWord}};
}
