/*
 * Defines what each command looks like once recorded, and ties every record type to a number, to
 * traits and to a text for messages. RENDERING_COMMANDS is the single source for these: it is
 * expanded once into the enum of numbers and once into RenderingCommandInfo, which maps a record
 * type back to its number and traits. Recording fills a record behind its number; reading uses the
 * number to find the type again, so both sides must agree on the same list and the same layouts.
 * Records with a variable part report its length through GetTailSize. To add a command, declare
 * its struct in RenderingCommands and enter the same name in the list.
 */
#pragma once

#include "Runtime/CommandBuffers/RenderTargetIdentifier.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackManager.h"
#include "Runtime/Graphics/RenderTextures/RenderTextureDesc.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/ScriptableRendering/RendererList.h"
#include "Runtime/Shaders/Compute/ComputeConstants.h"

#include <type_traits>

// Records keep only pointers to markers, so the declaration is enough here.
class ProfilerMarker;

// The commands of command buffers. In a buffer's stream stands a command's number, then its record, aligned as the type
// says, then what belongs to it and has no fixed length; the next command begins at the next multiple of 4. The reader
// and the writer take all of this from here:
//
//     auto& command = buffer.Append<RenderingCommands::SetGlobalFloat>();
//     ...
//     while (reader.HasMore())
//         reader.Read([](const auto& command) { Execute(command); });
//
// Names of objects are instance IDs. Most commands have places in the buffer's tables instead, where all objects are
// looked up together.

enum RenderingCommandTraits : uint8_t
{
    // The traits are bits and are combined with |. DispatchCompute has both, 1 | 2 = 3, while a
    // draw has 0: it needs the graphics queue and may stay inside a pass.
    kAnyQueue = 1,         ///< also where the device only computes
    kOutsideRenderPass = 2 ///< it would end the pass
};

/// All of them, in the order of their numbers, with the names for messages.
// clang-format off
#define RENDERING_COMMANDS(COMMAND) \
    COMMAND(DrawRenderer, "DrawRenderer", 0) \
    COMMAND(DrawMesh, "DrawMesh", 0) \
    COMMAND(DrawProcedural, "DrawProcedural", 0) \
    COMMAND(DrawProceduralIndexed, "DrawProceduralIndexed", 0) \
    COMMAND(DrawProceduralIndirect, "DrawProceduralIndirect", 0) \
    COMMAND(DrawProceduralIndexedIndirect, "DrawProceduralIndexedIndirect", 0) \
    COMMAND(DrawMeshInstanced, "DrawMeshInstanced", 0) \
    COMMAND(DrawMeshInstancedProcedural, "DrawMeshInstancedProcedural", 0) \
    COMMAND(DrawMeshInstancedIndirect, "DrawMeshInstancedIndirect", 0) \
    COMMAND(DrawOcclusionMesh, "DrawOcclusionMesh", 0) \
    COMMAND(SetComputeParam, "SetCompute(Int/Float/Vector/Matrix)Param(s)", kAnyQueue) \
    COMMAND(SetComputeTextureParam, "SetComputeTextureParam", kAnyQueue) \
    COMMAND(SetComputeBufferParam, "SetComputeBufferParam", kAnyQueue) \
    COMMAND(SetComputeConstantBufferParam, "SetComputeConstantBufferParam", kAnyQueue) \
    COMMAND(SetComputeParamsFromMaterial, "SetComputeParamsFromMaterial", kAnyQueue) \
    COMMAND(SetGraphicsBufferData, "SetGraphicsBufferData", kAnyQueue | kOutsideRenderPass) \
    COMMAND(SetGraphicsBufferCounterValue, "SetGraphicsBufferCounterValue", kAnyQueue | kOutsideRenderPass) \
    COMMAND(DispatchCompute, "DispatchCompute", kAnyQueue | kOutsideRenderPass) \
    COMMAND(CopyCounterValue, "CopyCounterValue", kAnyQueue | kOutsideRenderPass) \
    COMMAND(SetRenderTarget, "SetRenderTarget", kOutsideRenderPass) \
    COMMAND(SetRTBuffers, "SetRTBuffers", kOutsideRenderPass) \
    COMMAND(SetRandomWriteTargetTexture, "SetRandomWriteTarget (RenderTexture)", 0) \
    COMMAND(SetRandomWriteTargetBuffer, "SetRandomWriteTarget (ComputeBuffer)", 0) \
    COMMAND(ClearRandomWriteTargets, "ClearRandomWriteTargets", 0) \
    COMMAND(SetViewport, "SetViewport", 0) \
    COMMAND(EnableScissor, "EnableScissor", 0) \
    COMMAND(DisableScissor, "DisableScissor", 0) \
    COMMAND(CopyTexture, "CopyTexture", kAnyQueue | kOutsideRenderPass) \
    COMMAND(ConvertTexture, "ConvertTexture", kOutsideRenderPass) \
    COMMAND(Blit, "Blit", kOutsideRenderPass) \
    COMMAND(ClearRenderTarget, "ClearRenderTarget", 0) \
    COMMAND(GetTemporaryRT, "GetTemporaryRT", kAnyQueue) \
    COMMAND(ReleaseTemporaryRT, "ReleaseTemporaryRT", kAnyQueue) \
    COMMAND(SetSinglePassStereo, "SetSinglePassStereo", 0) \
    COMMAND(SetGlobalInt, "SetGlobalInt", kAnyQueue) \
    COMMAND(SetGlobalFloat, "SetGlobalFloat", kAnyQueue) \
    COMMAND(SetGlobalVector, "SetGlobalVector", kAnyQueue) \
    COMMAND(SetGlobalMatrix, "SetGlobalMatrix", kAnyQueue) \
    COMMAND(SetGlobalTexture, "SetGlobalTexture", kAnyQueue) \
    COMMAND(SetGlobalBuffer, "SetGlobalBuffer", kAnyQueue) \
    COMMAND(SetGlobalFloatArray, "SetGlobalFloatArray", kAnyQueue) \
    COMMAND(SetGlobalVectorArray, "SetGlobalVectorArray", kAnyQueue) \
    COMMAND(SetGlobalMatrixArray, "SetGlobalMatrixArray", kAnyQueue) \
    COMMAND(SetLateLatchProjectionMatrices, "SetLateLatchProjectionMatrices", 0) \
    COMMAND(MarkLateLatchMatrixShaderPropertyID, "MarkLateLatchMatrixShaderPropertyID", 0) \
    COMMAND(UnmarkLateLatchMatrix, "UnmarkLateLatchMatrix", 0) \
    COMMAND(SetShaderKeyword, "SetShaderKeyword", kAnyQueue) \
    COMMAND(SetMaterialKeyword, "SetMaterialKeyword", 0) \
    COMMAND(SetComputeKeyword, "SetComputeKeyword", kAnyQueue) \
    COMMAND(SetViewProjectionMatrices, "SetViewProjectionMatrices", 0) \
    COMMAND(SetGlobalDepthBias, "SetGlobalDepthBias", 0) \
    COMMAND(SetShadowSamplingMode, "SetShadowSamplingMode", 0) \
    COMMAND(IssuePluginEvent, "IssuePluginEvent", kAnyQueue) \
    COMMAND(BeginSample, "BeginSample", kAnyQueue) \
    COMMAND(EndSample, "EndSample", kAnyQueue) \
    COMMAND(CreateGPUFence, "CreateGPUFence", kAnyQueue) \
    COMMAND(WaitOnGPUFence, "WaitOnGPUFence", kAnyQueue) \
    COMMAND(GenerateMips, "GenerateMips", kOutsideRenderPass) \
    COMMAND(ResolveAntiAliasedSurface, "ResolveAntiAliasedSurface", kOutsideRenderPass) \
    COMMAND(IssuePluginEventAndData, "IssuePluginEventAndData", 0) \
    COMMAND(IssuePluginEventAndDataWithFlags, "IssuePluginEventAndDataWithFlags", 0) \
    COMMAND(IssuePluginCustomBlit, "IssuePluginCustomBlit", kOutsideRenderPass) \
    COMMAND(IssuePluginTextureUpdate, "IssuePluginTextureUpdate", kOutsideRenderPass) \
    COMMAND(SetInvertCulling, "SetInvertCulling", 0) \
    COMMAND(RequestAsyncReadbackNative, "RequestAsyncReadbackNative", kOutsideRenderPass) \
    COMMAND(WaitAllAsyncReadbackRequests, "WaitAllAsyncReadbackRequests", kOutsideRenderPass) \
    COMMAND(RequestBufferAsyncReadback, "RequestBufferAsyncReadback", kOutsideRenderPass) \
    COMMAND(RequestTextureAsyncReadback, "RequestTextureAsyncReadback", kOutsideRenderPass) \
    COMMAND(SetGlobalConstantBuffer, "SetGlobalConstantBuffer", 0) \
    COMMAND(IncrementUpdateCount, "IncrementUpdateCount", 0) \
    COMMAND(SetInstanceMultiplier, "SetInstanceMultiplier", 0) \
    COMMAND(SetFoveatedRenderingMode, "SetFoveatedRenderingMode", 0) \
    COMMAND(ConfigureFoveatedRendering, "ConfigureFoveatedRendering", 0) \
    COMMAND(ProcessVTFeedback, "ProcessVTFeedback", kOutsideRenderPass) \
    COMMAND(SwitchIntoFastMemory, "SwitchIntoFastMemory", 0) \
    COMMAND(SwitchOutOfFastMemory, "SwitchOutOfFastMemory", 0) \
    COMMAND(CopyBuffer, "CopyBuffer", 0) \
    COMMAND(DrawRendererList, "DrawRendererList", 0)
// clang-format on

enum RenderingCommandKind : uint32_t
{
// The first entry gets 0, so DrawRenderer is 0, DrawMesh 1 and DrawProcedural 2. The comma after
// each entry lets kRenderingCommandCount follow, and being last it equals the number of commands.
// Inserting an entry shifts all numbers behind it, so use the enumerators and not literal numbers.
#define COMMAND(name, text, traits) kCommand##name,
    RENDERING_COMMANDS(COMMAND)
#undef COMMAND
        kRenderingCommandCount
};

/// Hears of a read-back that the engine itself has asked for, with the two words that came with the request.
using NativeReadbackCallback = void (*)(const AsyncGPUReadbackRequest& request, uint64_t first, uint64_t second);

namespace RenderingCommands
{
// Stands in a `properties` field when a draw has no sheet. It is the highest 32-bit value and not
// 0, since 0 may be a place in the table.
constexpr uint32_t kNoPropertySheet = 0xFFFFFFFF;
// This value is why the `pass` fields are signed.
constexpr int16_t kAllPasses = -1;

/// A texture: its place in a table, and the rest of its RenderTargetKey.
struct TextureSlot
{
    // Only this part is a place in a table. A record that leaves out the other two fields, such as
    // ConvertTexture, cannot give back the full key.
    uint32_t slot;
    int32_t type;
    int32_t nameID;
};

// --- Draws. Materials, property sheets and draws are places in the buffer's tables. ---

struct DrawRenderer
{
    uint32_t material;
    // Together with the 16-bit pass this fills exactly four bytes between the 32-bit fields, so
    // the record takes 4 + 2 + 2 + 4 = 12 bytes without padding. Submeshes reach up to 65535 here
    // and passes up to 32767, although the recording methods take 32-bit numbers.
    uint16_t subMesh;
    int16_t pass;
    // The record has no field for the renderer itself; it is reached through this place.
    uint32_t draw;
};

// The matrix is held by value, so the caller may change its own after recording. The mesh has no
// field here and is reached through `draw`.
struct DrawMesh
{
    Matrix4x4f matrix;
    uint32_t material;
    uint16_t subMesh;
    int16_t pass;
    uint32_t properties;
    uint32_t draw;
};

struct DrawProcedural
{
    Matrix4x4f matrix;
    uint32_t material;
    int32_t pass;
    GfxPrimitiveType topology;
    uint32_t vertexCount;
    uint32_t instanceCount;
    uint32_t properties;
};

// Reuses the record of the plain draw, so that both share one layout. Its vertexCount then counts
// indices: a quad of two triangles has 6 there, not 4.
struct DrawProceduralIndexed
{
    GfxBufferID indexBuffer; ///< none: the vertices as they follow each other
    DrawProcedural draw;     ///< with the number of indices
};

// Has no counts, unlike DrawProcedural: the device reads them from `arguments`, beginning at
// argumentsOffset, when the draw runs. Earlier commands on the device can therefore still decide
// them.
struct DrawProceduralIndirect
{
    Matrix4x4f matrix;
    uint32_t material;
    int32_t pass;
    GfxPrimitiveType topology;
    GfxBufferID arguments;
    uint32_t argumentsOffset;
    uint32_t properties;
};

struct DrawProceduralIndexedIndirect
{
    GfxBufferID indexBuffer;
    DrawProceduralIndirect draw;
};

// There is no instance count, because the matrices in the sheet bring it with them. A sheet is
// therefore needed here even if the caller passed no properties of its own.
struct DrawMeshInstanced
{
    uint32_t material;
    uint16_t subMesh;
    int16_t pass;
    uint32_t properties; ///< with the instances' matrices
    uint32_t draw;
};

struct DrawMeshInstancedProcedural
{
    uint32_t material;
    uint16_t subMesh;
    int16_t pass;
    // Given explicitly, since this draw gets no matrices that could be counted.
    int32_t instanceCount;
    uint32_t properties;
    uint32_t draw;
};

struct DrawMeshInstancedIndirect
{
    uint32_t material;
    uint16_t subMesh;
    int16_t pass;
    GfxBufferID arguments;
    uint32_t argumentsOffset;
    uint32_t properties;
    uint32_t draw;
};

struct DrawOcclusionMesh
{
    RectInt viewport; ///< of the camera's, as whole numbers
};

struct DrawRendererList
{
    RendererList list;
};

// --- Compute shaders, by their instance IDs ---

struct SetComputeParam
{
    // The length of the values behind the record, without the padding up to the next command. Five
    // floats give 20.
    size_t GetTailSize() const { return size; }

    int32_t shader;
    FastPropertyName name;
    // One record serves ints, floats, vectors and matrices, single or in arrays: the type says how
    // to read the bytes, and `size` how many there are.
    ComputeValue::Type type;
    uint32_t size; ///< in bytes, which follow
};

// Holds the whole RenderTargetKey, where SetGlobalTexture holds a TextureSlot.
// AddSetComputeTextureParam can therefore fill the record directly, without entering the texture
// in a table.
struct SetComputeTextureParam
{
    int32_t shader;
    int32_t kernel;
    FastPropertyName name;
    RenderTargetKey texture;
    int32_t mipLevel;
    int32_t element; ///< a RenderTextureSubElement
};

struct SetComputeBufferParam
{
    int32_t shader;
    int32_t kernel;
    FastPropertyName name;
    GfxBufferID buffer;
};

// Add fills records with Command{values...}, so the order of the fields is the order of the
// arguments. `offset` and `size` have the same type: swapping them here would still compile and
// would exchange their values.
struct SetComputeConstantBufferParam
{
    int32_t shader;
    FastPropertyName name;
    GfxBufferID buffer;
    uint32_t offset;
    uint32_t size;
};

struct SetComputeParamsFromMaterial
{
    int32_t shader;
    int32_t kernel;
    uint32_t material;
};

// Serves both direct and indirect dispatches. With x, y and z of 8, 8 and 1 and no arguments
// buffer, 64 groups run; with a buffer, the numbers are read from it at argumentsOffset.
struct DispatchCompute
{
    int32_t shader;
    int32_t kernel;
    int32_t groups[3];
    GfxBufferID arguments; ///< none: the groups count
    uint32_t argumentsOffset;
};

struct SetComputeKeyword
{
    int32_t shader;
    // Narrower than the 32-bit number that AddSetComputeKeyword takes. The cast there is needed
    // because initialization with braces refuses to narrow a variable.
    uint16_t keyword; ///< of the shader's own
    bool enabled;
};

// --- Buffers ---

struct SetGraphicsBufferData
{
    // Counts the data only. With a size of 10, the next command begins 12 bytes after the end of
    // this record, at the next multiple of 4.
    size_t GetTailSize() const { return size; }

    GfxBufferID buffer;
    uint64_t size; ///< in bytes, which follow
    // Where the data goes in the buffer, and not a position in the stream.
    uint64_t offset;
};

struct SetGraphicsBufferCounterValue
{
    GfxBufferID buffer;
    uint32_t value;
};

struct CopyCounterValue
{
    GfxBufferID source;
    GfxBufferID destination;
    uint32_t destinationOffset;
};

// Both fields have the same type, so exchanging them would compile and reverse the copy.
struct CopyBuffer
{
    GfxBufferID source;
    GfxBufferID destination;
};

// --- Targets ---

struct SetRenderTarget
{
    TextureSlot target;
    RenderTargetPart part;
    GfxLoadAction colorLoad;
    GfxStoreAction colorStore;
    GfxLoadAction depthLoad;
    GfxStoreAction depthStore;
    uint32_t flags;
};

// The textures are kept as parallel arrays: entry i of colorSlots, colorTypes and colorNameIDs
// together is what a TextureSlot holds, and entry i of colorLoad and colorStore belongs to it.
// Only the first colorCount entries count. The arrays have a fixed length, so the record needs no
// tail.
struct SetRTBuffers
{
    int32_t colorCount;
    uint32_t colorSlots[kMaxSupportedRenderTargets];
    int32_t colorTypes[kMaxSupportedRenderTargets];
    int32_t colorNameIDs[kMaxSupportedRenderTargets];
    TextureSlot depth;
    RenderTargetPart part;
    GfxLoadAction colorLoad[kMaxSupportedRenderTargets];
    GfxStoreAction colorStore[kMaxSupportedRenderTargets];
    GfxLoadAction depthLoad;
    GfxStoreAction depthStore;
    uint32_t flags; ///< ReadOnlyTargetFlags
};

struct SetRandomWriteTargetTexture
{
    int32_t index;
    TextureSlot target;
};

struct SetRandomWriteTargetBuffer
{
    int32_t index;
    bool keepsCounter;
    bool hasCounter;
    GfxBufferID buffer;
};

// Has no members, so kRenderingCommandSize gives 0 for it, although sizeof of an empty struct is
// at least 1. The command's number says everything.
struct ClearRandomWriteTargets
{
};

struct SetViewport
{
    RectInt rect;
};

struct EnableScissor
{
    RectInt rect;
};

struct DisableScissor
{
};

// The colour comes first here, while AddClearRenderTarget takes the flags first and reorders them
// for Add. Keep both in step.
struct ClearRenderTarget
{
    ColorRGBAf color;
    uint32_t clearFlags; ///< GfxClearFlags
    float depth;
    uint32_t stencil;
};

struct GetTemporaryRT
{
    FastPropertyName name;
    // Sizes taken from the camera are settled when the command runs, because no camera is known
    // while recording.
    RenderTextureDesc desc; ///< sizes below 1 are those of the camera
    TextureFilterMode filterMode;
    bool isForPresentEyes; ///< the description does not say for how many eyes it is
};

struct ReleaseTemporaryRT
{
    FastPropertyName name;
};

struct SetShadowSamplingMode
{
    TextureSlot texture;
    ShadowSamplingMode mode;
};

struct SwitchIntoFastMemory
{
    TextureSlot texture;
    uint32_t flags;
    float residency;
    bool copiesContents;
};

struct SwitchOutOfFastMemory
{
    TextureSlot texture;
    bool copiesContents;
};

// --- Textures ---

struct CopyTexture
{
    // The numbers run from 1 to 4, and each mode narrows the copy further: everything, one
    // element, one mip of an element, or a rectangle in it.
    enum Mode : int32_t
    {
        kWhole = 1,
        kElement,
        kElementAndMip,
        kRegion
    };

    TextureSlot source;
    int32_t sourceElement, sourceMip;
    int32_t sourceX, sourceY;
    // One size serves both sides, so a region keeps its size when copied; only its position may
    // differ at the destination.
    int32_t width, height;
    TextureSlot destination;
    int32_t destinationElement, destinationMip;
    int32_t destinationX, destinationY;
    int32_t mode;
};

// Both textures are kept as bare table places, without the type and name that a TextureSlot adds.
struct ConvertTexture
{
    uint32_t source;
    int32_t sourceElement;
    uint32_t destination;
    int32_t destinationElement;
};

struct Blit
{
    TextureSlot source;
    TextureSlot destination;
    uint32_t material;
    int16_t pass;
    Vector2f scale;
    Vector2f offset;
    int32_t sourceSlice;
    int32_t destinationSlice;
};

struct GenerateMips
{
    TextureSlot texture;
};

// Uses instance IDs directly, without the tables, and therefore has no TextureSlot.
struct ResolveAntiAliasedSurface
{
    int32_t source;      ///< instance ID
    int32_t destination; ///< 0: into itself
};

struct IncrementUpdateCount
{
    TextureSlot texture;
};

struct ProcessVTFeedback
{
    TextureSlot texture;
    uint32_t resolver;
    int32_t slice, mip;
    int32_t x, width;
    int32_t y, height;
};

// --- Shader properties and keywords of everybody ---

struct SetGlobalInt
{
    FastPropertyName name;
    int32_t value;
};

struct SetGlobalFloat
{
    FastPropertyName name;
    float value;
};

struct SetGlobalVector
{
    FastPropertyName name;
    Vector4f value;
};

struct SetGlobalMatrix
{
    FastPropertyName name;
    Matrix4x4f value;
};

struct SetGlobalTexture
{
    FastPropertyName name;
    TextureSlot texture;
    int32_t element; ///< a RenderTextureSubElement
};

struct SetGlobalBuffer
{
    FastPropertyName name;
    GfxBufferID buffer;
};

// The buffer stands before the name here, the other way round than in SetGlobalBuffer.
// AddSetGlobalConstantBuffer passes its values in this same order.
struct SetGlobalConstantBuffer
{
    GfxBufferID buffer;
    FastPropertyName name;
    uint32_t offset;
    uint32_t size;
};

/// The elements lie behind it.
template <class T>
struct SetGlobalArray
{
    // The product is computed as size_t, so a large count does not overflow 32 bits on 64-bit
    // platforms. Three floats give 12 bytes.
    size_t GetTailSize() const { return count * sizeof(T); }

    FastPropertyName name;
    uint32_t count;
};
// Inherits its fields, so it does not count as empty, and kRenderingCommandSize gives its real
// size.
struct SetGlobalFloatArray : SetGlobalArray<float>
{
};
struct SetGlobalVectorArray : SetGlobalArray<Vector4f>
{
};
struct SetGlobalMatrixArray : SetGlobalArray<Matrix4x4f>
{
};

struct SetShaderKeyword
{
    uint32_t keyword; ///< in the GlobalKeywordSpace
    bool enabled;
};

// Names a material by its table place, while SetComputeKeyword names a shader by its instance ID.
struct SetMaterialKeyword
{
    uint32_t material;
    uint16_t keyword; ///< of the shader's own
    bool enabled;
};

// --- What draws have in common ---

struct SetViewProjectionMatrices
{
    // The projection comes first, although AddSetViewProjectionMatrices takes the view first. Both
    // are Matrix4x4f, so mixing them up would compile.
    Matrix4x4f projection;
    Matrix4x4f view;
    // The two flags stand for the null pointers of the recording method. Where one is false, the
    // matrix above has no meaning and the current one stays.
    bool hasProjection;
    bool hasView;
};

struct SetGlobalDepthBias
{
    float bias;
    float slopeBias;
};

struct SetInvertCulling
{
    bool invert;
};

struct SetSinglePassStereo
{
    SinglePassStereo mode;
};

struct SetInstanceMultiplier
{
    uint32_t multiplier;
};

struct SetFoveatedRenderingMode
{
    uint32_t mode;
};

// Only the pointer is recorded. What it points to has to stay alive as long as the buffer may run.
struct ConfigureFoveatedRendering
{
    const FoveatedRenderingConfiguration* configuration;
};

struct SetLateLatchProjectionMatrices
{
    // AddSetLateLatchProjectionMatrices takes exactly two matrices, one for each eye, so the tail
    // is 2 * sizeof(Matrix4x4f).
    size_t GetTailSize() const { return count * sizeof(Matrix4x4f); }

    uint32_t count; ///< of matrices, which follow
};

struct MarkLateLatchMatrixShaderPropertyID
{
    FastPropertyName name;
    uint32_t matrix;
};

struct UnmarkLateLatchMatrix
{
    uint32_t matrix;
};

// --- Plug-ins ---

struct IssuePluginEvent
{
    PluginCallback callback;
    int32_t eventID;
};

struct IssuePluginEventAndData
{
    PluginDataCallback callback;
    int32_t eventID;
    // The pointer is recorded, not the data behind it. The plug-in gets the same address every
    // time the buffer runs, so the memory must last as long.
    void* data;
};

struct IssuePluginEventAndDataWithFlags
{
    PluginDataCallback callback;
    int32_t eventID;
    uint32_t flags; ///< see GfxDevice::InsertCustomMarkerCallback
    void* data;
};

struct IssuePluginCustomBlit
{
    PluginDataCallback callback;
    uint32_t command;
    RenderTargetKey source;
    RenderTargetKey destination;
    uint32_t parameter;
    uint32_t flags;
};

struct IssuePluginTextureUpdate
{
    PluginDataCallback callback;
    TextureID texture;
    uint32_t userData;
    bool isSecondVersion; ///< of the record that the plug-in gets
};

// --- Fences and read-backs ---

struct BeginSample
{
    // An address as well: the marker must outlive the commands that name it.
    ProfilerMarker* marker;
};

struct EndSample
{
    ProfilerMarker* marker;
};

// The fence exists from recording on, since AddCreateGPUFence returns it. Creating and waiting
// meet in that same object, even if they are recorded in different buffers.
struct CreateGPUFence
{
    GraphicsFence* fence;
    uint32_t type;
    uint32_t stage;
};

struct WaitOnGPUFence
{
    GraphicsFence* fence;
    uint32_t unused;
    uint32_t stage;
};

// Keeps a plain function pointer in the record, where the requests of scripts keep a place among
// the buffer's callbacks.
struct RequestAsyncReadbackNative
{
    GfxBufferID buffer;
    uint32_t bufferSize;
    uint32_t size;
    uint32_t offset;
    NativeReadbackCallback callback;
    // Handed to the callback in this order, as `first` and `second`.
    uint64_t userData[2];
};

struct WaitAllAsyncReadbackRequests
{
};

/// The callback of a read-back, and the place for its data.
struct ReadbackReceiver
{
    uint32_t callback;                   ///< a place among the buffer's callbacks
    // A copy, while the recording method takes a pointer to it. The caller's description may go
    // after recording, but the memory that it describes must still be there when the data arrive.
    ReadbackNativeArrayData destination; ///< null: the engine's own memory
};

struct RequestBufferAsyncReadback
{
    GfxBufferID buffer;
    uint64_t bufferSize;
    uint64_t size;
    uint64_t offset;
    ReadbackReceiver receiver;
};

struct RequestTextureAsyncReadback
{
    int32_t texture; ///< instance ID
    TextureRegion region;
    GraphicsFormat format; ///< none: the texture's own
    ReadbackReceiver receiver;
};
} // namespace RenderingCommands

/// Properties of a kind of command, besides its record.
template <class Command>
struct RenderingCommandInfo;
// The general template has no body, so using a type that is not in the list fails to compile. For
// DispatchCompute this makes kKind kCommandDispatchCompute and kTraits 3. The text is not used
// here.
#define COMMAND(name, text, traits)                                                                                    \
    template <>                                                                                                        \
    struct RenderingCommandInfo<RenderingCommands::name>                                                               \
    {                                                                                                                  \
        static constexpr RenderingCommandKind kKind = kCommand##name;                                                  \
        static constexpr uint32_t kTraits = traits;                                                                    \
    };
// Has to stand behind the namespace, because every name in the list must already be a type there.
// An entry without a struct stops the compiler here.
RENDERING_COMMANDS(COMMAND)
#undef COMMAND
template <class Command>
inline constexpr size_t kRenderingCommandSize = std::is_empty_v<Command> ? 0 : sizeof(Command);

/// Returns an empty text for numbers that no command has.
const char* GetRenderingCommandName(uint32_t kind);
