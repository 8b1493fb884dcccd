/*
 * Connects the script class CommandBuffer to the native RenderingCommandBuffer for the buffer's
 * lifetime, render targets, temporary textures, draws and copies. Script calls arrive here with
 * plain integers, pointers and spans; these functions clamp or group them and pass them to the
 * buffer's Add methods, which record commands for later. Two calls on Graphics instead execute a
 * recorded buffer at once. The Bind functions pair script names with functions, and the static
 * object at the end gathers them. State lives in the buffer that a call receives, so the functions
 * here keep none of their own.
 */
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/CommandBuffers/ExecuteCommandBuffer.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Shaders/Material.h"

#include <algorithm>

// The compiler joins this literal to the one written right after it, so a method name has to
// follow as a literal too; a variable in that place would not compile.
#define COMMAND_BUFFER "QuarnEngine.Rendering.CommandBuffer::"

// The buffer itself, what is drawn into, draws and copies.

namespace
{
using Buffer = NativeReceiver<RenderingCommandBuffer>;
using Target = const RenderTargetIdentifier&;

// The buffer itself decides whether it can take the flags, and returns false if not. The failure
// is then written to the exception parameter rather than thrown, so this function still returns
// normally and the binding layer has to look at that parameter.
void SetExecutionFlags(Buffer self, uint32_t flags, ScriptingExceptionPtr* exception)
{
    if (!self->SetExecutionFlags(flags))
        *exception = CreateInvalidOperationException(
            "Cannot set execution flags on a command buffer that is not empty. Clear this command "
            "buffer before attempting to set new execution flags.");
}

// Two forms of binding are used from here on. Short calls pass a lambda next to the name, while
// longer ones pass a function as a template argument. In both, the C++ parameter list has to agree
// with the script method's declaration, since the name is a mere string and the compiler can't
// compare the two.
void BindBuffer()
{
    // The new buffer is returned as a bare pointer and nothing here remembers it. The script side
    // therefore has to keep it and give it back through ReleaseBuffer.
    BindInternalCall(COMMAND_BUFFER "InitBuffer",
                     [] { return NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer); });
    BindInternalCall(COMMAND_BUFFER "ReleaseBuffer", [](Buffer self) { self->Release(); });
    BindInternalCall(COMMAND_BUFFER "get_name", [](Buffer self) { return self->GetName(); });
    BindInternalCall(COMMAND_BUFFER "set_name", [](Buffer self, core::string_ref name) { self->SetName(name); });
    BindInternalCall(COMMAND_BUFFER "get_sizeInBytes", [](Buffer self) { return int32_t(self->GetSizeInBytes()); });
    BindInternalCall(COMMAND_BUFFER "Clear", [](Buffer self) { self->Clear(); });
    BindInternalCall<&SetExecutionFlags>(COMMAND_BUFFER "SetExecutionFlags");
    // Answers true for whatever buffer it gets, without looking at its flags or contents.
    BindInternalCall(COMMAND_BUFFER "ValidateAgainstExecutionFlags", [](Buffer) { return true; });

    // This runs the commands during the call, on the graphics queue. Required carries the script's
    // parameter name, "buffer", along with the type.
    BindInternalCall("QuarnEngine.Graphics::ExecuteCommandBuffer", [](Required<RenderingCommandBuffer, "buffer"> buffer)
                     { ExecuteCommandBufferNow(*buffer, kGraphicsQueue); });
    // Goes the same way as the call above, except that the caller picks the queue. The number is
    // passed on as it comes.
    BindInternalCall("QuarnEngine.Graphics::ExecuteCommandBufferAsync",
                     [](Required<RenderingCommandBuffer, "buffer"> buffer, uint32_t queue)
                     { ExecuteCommandBufferNow(*buffer, queue); });
}

// --- Targets ---

RenderingCommandBuffer::Actions MakeActions(int32_t load, int32_t store)
{
    // The integers are cast without a check, so the script's numbering of load and store actions
    // has to stay equal to that of these two enums.
    return {GfxLoadAction(load), GfxStoreAction(store)};
}

// Treats a single colour target as a list of one, so that one and many targets are recorded by the
// same method. The spans point at this function's own parameters and are therefore valid only
// until it returns.
void SetColorAndDepth(Buffer self, Target color, Target depth, int32_t colorLoad, int32_t colorStore, int32_t depthLoad,
                      int32_t depthStore, const RenderTargetPart& part, uint32_t flags)
{
    self->AddSetRTBuffers({&color, 1}, {&colorLoad, 1}, {&colorStore, 1}, depth, MakeActions(depthLoad, depthStore),
                          part, flags);
}

using Colors = std::span<const RenderTargetIdentifier>;
using ActionArray = std::span<const int32_t>;

// The mip level, face and slice are taken from the colour identifier itself. The part stored in
// the depth identifier is not read here; the whole identifier is passed along.
void SetRenderTargetColorDepth(Buffer self, Target color, Target depth, int32_t colorLoad, int32_t colorStore,
                               int32_t depthLoad, int32_t depthStore, uint32_t flags)
{
    SetColorAndDepth(self, color, depth, colorLoad, colorStore, depthLoad, depthStore, color.part, flags);
}

// Here the caller names the mip level, face and slice, which take the place of color.part. The
// script method has no flags, hence the 0.
void SetRenderTargetColorDepthSubtarget(Buffer self, Target color, Target depth, int32_t colorLoad, int32_t colorStore,
                                        int32_t depthLoad, int32_t depthStore, int32_t mipLevel, int32_t cubeFace,
                                        int32_t depthSlice)
{
    SetColorAndDepth(self, color, depth, colorLoad, colorStore, depthLoad, depthStore, {mipLevel, cubeFace, depthSlice},
                     0);
}

// No part is given for several colours, so a default one is sent, and the parts inside the
// identifiers are left for the buffer to read. The lengths of the three arrays are not compared
// here.
void SetRenderTargetMulti(Buffer self, Colors colors, Target depth, ActionArray colorLoad, ActionArray colorStore,
                          int32_t depthLoad, int32_t depthStore, uint32_t flags)
{
    self->AddSetRTBuffers(colors, colorLoad, colorStore, depth, MakeActions(depthLoad, depthStore), {}, flags);
}

// A single mip level, face and slice is passed for the whole set of targets; they can't be chosen
// per colour. As with the single-colour variant, the flags are 0.
void SetRenderTargetMultiSubtarget(Buffer self, Colors colors, Target depth, ActionArray colorLoad,
                                   ActionArray colorStore, int32_t depthLoad, int32_t depthStore, int32_t mipLevel,
                                   int32_t cubeFace, int32_t depthSlice)
{
    self->AddSetRTBuffers(colors, colorLoad, colorStore, depth, MakeActions(depthLoad, depthStore),
                          {mipLevel, cubeFace, depthSlice}, 0);
}

void BindTargets()
{
    // One identifier stands for both colour and depth here, yet the two keep separate load and
    // store actions. Mind the order: colour load and store first, then depth load and store.
    BindInternalCall(
        COMMAND_BUFFER "SetRenderTargetSingle_Internal_Injected",
        [](Buffer self, Target target, int32_t colorLoad, int32_t colorStore, int32_t depthLoad, int32_t depthStore)
        { self->AddSetRenderTarget(target, MakeActions(colorLoad, colorStore), MakeActions(depthLoad, depthStore)); });
    BindInternalCall<&SetRenderTargetColorDepth>(COMMAND_BUFFER "SetRenderTargetColorDepth_Internal_Injected");
    BindInternalCall<&SetRenderTargetColorDepthSubtarget>(COMMAND_BUFFER "SetRenderTargetColorDepthSubtarget_Injected");
    BindInternalCall<&SetRenderTargetMulti>(COMMAND_BUFFER "SetRenderTargetMulti_Internal_Injected");
    BindInternalCall<&SetRenderTargetMultiSubtarget>(COMMAND_BUFFER "SetRenderTargetMultiSubtarget_Injected");
    BindInternalCall(COMMAND_BUFFER "ClearRenderTarget_Injected",
                     [](Buffer self, uint32_t clearFlags, const ColorRGBAf& color, float depth, uint32_t stencil)
                     { self->AddClearRenderTarget(clearFlags, color, depth, stencil); });

    // Scripts give rectangles in floats, while the recorded command takes whole numbers. The
    // conversion happens while recording, and the scissor below goes through the same function, so
    // equal rectangles give equal results for both.
    BindInternalCall(COMMAND_BUFFER "SetViewport_Injected",
                     [](Buffer self, const Rectf& rect) { self->AddSetViewport(RectfToRectInt(rect)); });
    BindInternalCall(COMMAND_BUFFER "EnableScissorRect_Injected",
                     [](Buffer self, const Rectf& rect) { self->AddEnableScissor(RectfToRectInt(rect)); });
    BindInternalCall(COMMAND_BUFFER "DisableScissorRect", [](Buffer self) { self->AddDisableScissor(); });
    BindInternalCall(COMMAND_BUFFER "SetInvertCulling",
                     [](Buffer self, bool invert) { self->AddSetInvertCulling(invert); });
    BindInternalCall(COMMAND_BUFFER "Internal_SetSinglePassStereo",
                     [](Buffer self, SinglePassStereo mode) { self->AddSetSinglePassStereo(mode); });
}

// --- Borrowed textures ---

RenderTextureDesc MakeDesc(int32_t width, int32_t height, int32_t depthBits, GraphicsFormat format,
                           int32_t antiAliasing, bool enableRandomWrite, bool useDynamicScale)
{
    // Fields not set below keep the defaults of RenderTextureDesc. Callers rely on this: they
    // change only the slices, dimension or memoryless mode that their own script method knows
    // about.
    RenderTextureDesc desc;
    desc.width = width;
    desc.height = height;
    desc.colorFormat = format;
    // Scripts ask for a number of depth bits, but the description holds a format, so the number is
    // translated here.
    desc.depthStencilFormat = GetDepthFormatForBits(depthBits);
    desc.antiAliasing = antiAliasing;
    // There is no sRGB argument: that flag follows from the colour format. An sRGB format with
    // random writes and no dynamic scaling adds kRTFlagSRGB and kRTFlagEnableRandomWrite. The
    // flags are or-ed in, so those that a new description already has survive.
    desc.flags |= (IsSRGBFormat(format) ? uint32_t(kRTFlagSRGB) : 0) |
                  (enableRandomWrite ? uint32_t(kRTFlagEnableRandomWrite) : 0) |
                  (useDynamicScale ? uint32_t(kRTFlagDynamicallyScalable) : 0);
    return desc;
}

void GetTemporaryRT(Buffer self, FastPropertyName name, int32_t width, int32_t height, int32_t depthBits,
                    TextureFilterMode filter, GraphicsFormat format, int32_t antiAliasing, bool enableRandomWrite,
                    uint32_t memorylessMode, bool useDynamicScale)
{
    RenderTextureDesc desc =
        MakeDesc(width, height, depthBits, format, antiAliasing, enableRandomWrite, useDynamicScale);
    // Set after MakeDesc because only this script method has a memoryless mode; the array variant
    // leaves the default.
    desc.memorylessMode = memorylessMode;
    self->AddGetTemporaryRT(name, desc, filter, true);
}

void GetTemporaryRTArray(Buffer self, FastPropertyName name, int32_t width, int32_t height, int32_t slices,
                         int32_t depthBits, TextureFilterMode filter, GraphicsFormat format, int32_t antiAliasing,
                         bool enableRandomWrite, bool useDynamicScale)
{
    RenderTextureDesc desc =
        MakeDesc(width, height, depthBits, format, antiAliasing, enableRandomWrite, useDynamicScale);
    // The slice count and the dimension belong together: volumeDepth gives the number of slices,
    // and the dimension says that they are layers of an array rather than the depth of a volume.
    desc.volumeDepth = slices;
    desc.dimension = kTexDim2DArray;
    self->AddGetTemporaryRT(name, desc, filter, true);
}

void BindTemporaryTextures()
{
    BindInternalCall<&GetTemporaryRT>(COMMAND_BUFFER "GetTemporaryRT");
    BindInternalCall<&GetTemporaryRTArray>(COMMAND_BUFFER "GetTemporaryRTArray");
    // The script has filled in the whole description, so it is passed on unchanged. The last
    // argument is false here, but true in the two functions above, which build their description
    // from separate numbers.
    BindInternalCall(COMMAND_BUFFER "GetTemporaryRTWithDescriptor_Injected",
                     [](Buffer self, FastPropertyName name, const RenderTextureDesc& desc, TextureFilterMode filter)
                     { self->AddGetTemporaryRT(name, desc, filter, false); });
    BindInternalCall(COMMAND_BUFFER "ReleaseTemporaryRT",
                     [](Buffer self, FastPropertyName name) { self->AddReleaseTemporaryRT(name); });
}

// --- Draws ---

using Properties = Held<ShaderPropertySheet>;

// The vertex and instance counts are not among the parameters: the graphics device reads them from
// the arguments buffer, starting at the offset. That is why nothing can be clamped here, unlike in
// the direct draws below.
void DrawProceduralIndirect(Buffer self, const Matrix4x4f& matrix, Material* material, int32_t pass,
                            GfxPrimitiveType topology, Held<GraphicsBuffer> arguments, uint32_t offset,
                            Properties properties)
{
    self->AddDrawProceduralIndirect(matrix, material, pass, topology, GetBufferID(arguments), offset, properties);
}

// Two buffers with different jobs are passed as IDs: the first holds the indices, the second the
// draw's counts. Both have the same type, so swapping them would still compile.
void DrawProceduralIndexedIndirect(Buffer self, Held<GraphicsBuffer> indexBuffer, const Matrix4x4f& matrix,
                                   Material* material, int32_t pass, GfxPrimitiveType topology,
                                   Held<GraphicsBuffer> arguments, uint32_t offset, Properties properties)
{
    self->AddDrawProceduralIndexedIndirect(GetBufferID(indexBuffer), matrix, material, pass, topology,
                                           GetBufferID(arguments), offset, properties);
}

void DrawMeshInstancedIndirect(Buffer self, Mesh* mesh, int32_t subMesh, Material* material, int32_t pass,
                               Held<GraphicsBuffer> arguments, uint32_t offset, Properties properties)
{
    self->AddDrawMeshInstancedIndirect(mesh, subMesh, material, pass, GetBufferID(arguments), offset, properties);
}

void DrawProceduralVertices(Buffer self, const Matrix4x4f& matrix, Material* material, int32_t pass,
                            GfxPrimitiveType topology, int32_t vertexCount, int32_t instanceCount,
                            Properties properties)
{
    // Scripts pass signed counts, but the command takes unsigned ones. A count of -1 would turn
    // into 4294967295 if cast directly; raising it to 0 first makes it an empty draw. The instance
    // count is treated likewise.
    self->AddDrawProcedural(matrix, material, pass, topology, uint32_t(std::max(vertexCount, 0)),
                            uint32_t(std::max(instanceCount, 0)), properties);
}

void DrawProceduralIndexed(Buffer self, Held<GraphicsBuffer> indexBuffer, const Matrix4x4f& matrix, Material* material,
                           int32_t pass, GfxPrimitiveType topology, int32_t indexCount, int32_t instanceCount,
                           Properties properties)
{
    self->AddDrawProceduralIndexed(GetBufferID(indexBuffer), matrix, material, pass, topology,
                                   uint32_t(std::max(indexCount, 0)), uint32_t(std::max(instanceCount, 0)), properties);
}

void DrawMeshInstanced(Buffer self, Mesh* mesh, int32_t subMesh, Material* material, int32_t pass,
                       std::span<const Matrix4x4f> matrices, int32_t count, Properties properties)
{
    // Draws no more matrices than the array has. With 5 matrices, a count of 8 gives 5, a count of
    // 3 gives 3 and a count of -1 gives 0. The negative count has to be raised to 0 before the
    // cast, or it would become a huge size_t and the whole array would be drawn.
    const size_t drawn = std::min(matrices.size(), size_t(std::max(count, 0)));
    self->AddDrawMeshInstanced(mesh, subMesh, material, pass, matrices.first(drawn), properties);
}

void BindDraws()
{
    // Only the mesh is marked as required; the material is passed as a plain pointer. The script's
    // order of arguments differs from AddDrawMesh, which wants the matrix first and the submesh
    // after the material.
    BindInternalCall(COMMAND_BUFFER "Internal_DrawMesh_Injected",
                     [](Buffer self, Required<Mesh, "mesh"> mesh, const Matrix4x4f& matrix, Material* material,
                        int32_t subMesh, int32_t pass, Properties properties)
                     { self->AddDrawMesh(matrix, mesh.native, material, subMesh, pass, properties); });
    BindInternalCall(COMMAND_BUFFER "Internal_DrawRenderer",
                     [](Buffer self, Required<Renderer, "renderer"> renderer, Material* material, int32_t subMesh,
                        int32_t pass) { self->AddDrawRenderer(*renderer, material, subMesh, pass); });
    BindInternalCall(COMMAND_BUFFER "Internal_DrawRendererList_Injected",
                     [](Buffer self, const RendererList& list) { self->AddDrawRendererList(list); });
    BindInternalCall<&DrawProceduralVertices>(COMMAND_BUFFER "Internal_DrawProcedural_Injected");
    BindInternalCall<&DrawProceduralIndexed>(COMMAND_BUFFER "Internal_DrawProceduralIndexed_Injected");
    // This function is bound twice, here and on the next line, because the script class has one
    // method for each of its two buffer types, and both reach native code as a GraphicsBuffer. A
    // change to its parameters has to suit both script methods. The indexed and instanced indirect
    // draws are bound in the same way.
    BindInternalCall<&DrawProceduralIndirect>(COMMAND_BUFFER "Internal_DrawProceduralIndirect_Injected");
    BindInternalCall<&DrawProceduralIndirect>(COMMAND_BUFFER "Internal_DrawProceduralIndirectGraphicsBuffer_Injected");
    BindInternalCall<&DrawProceduralIndexedIndirect>(COMMAND_BUFFER "Internal_DrawProceduralIndexedIndirect_Injected");
    BindInternalCall<&DrawProceduralIndexedIndirect>(COMMAND_BUFFER
                                                     "Internal_DrawProceduralIndexedIndirectGraphicsBuffer_Injected");
    BindInternalCall<&DrawMeshInstanced>(COMMAND_BUFFER "Internal_DrawMeshInstanced");
    // No matrices come with this draw, so the count alone tells how many instances there are, and
    // the shader has to place them itself.
    BindInternalCall(COMMAND_BUFFER "Internal_DrawMeshInstancedProcedural",
                     [](Buffer self, Mesh* mesh, int32_t subMesh, Material* material, int32_t pass, int32_t count,
                        Properties properties)
                     { self->AddDrawMeshInstancedProcedural(mesh, subMesh, material, pass, count, properties); });
    BindInternalCall<&DrawMeshInstancedIndirect>(COMMAND_BUFFER "Internal_DrawMeshInstancedIndirect");
    BindInternalCall<&DrawMeshInstancedIndirect>(COMMAND_BUFFER "Internal_DrawMeshInstancedIndirectGraphicsBuffer");
    BindInternalCall(COMMAND_BUFFER "Internal_DrawOcclusionMesh_Injected",
                     [](Buffer self, const RectInt& viewport) { self->AddDrawOcclusionMesh(viewport); });
}

// --- Copies ---

void BlitKeys(Buffer self, const RenderTargetKey& source, Target destination, Material* material, int32_t pass,
              const Vector2f& scale, const Vector2f& offset, int32_t sourceSlice, int32_t destinationSlice)
{
    self->AddBlit(source, destination, material, pass, scale, offset, sourceSlice, destinationSlice);
}

// Turns the texture into an identifier made from its object ID and then goes through BlitKeys, so
// both script methods record the same kind of command, and the command refers to the texture by ID
// rather than by pointer.
void BlitTexture(Buffer self, Texture* source, Target destination, Material* material, int32_t pass,
                 const Vector2f& scale, const Vector2f& offset, int32_t sourceSlice, int32_t destinationSlice)
{
    BlitKeys(self, RenderTargetIdentifier::Of(Object::PointerToID(source)), destination, material, pass, scale, offset,
             sourceSlice, destinationSlice);
}

void CopyTexture(Buffer self, Target source, int32_t sourceElement, int32_t sourceMip, int32_t sourceX, int32_t sourceY,
                 int32_t width, int32_t height, Target destination, int32_t destinationElement, int32_t destinationMip,
                 int32_t destinationX, int32_t destinationY, int32_t mode)
{
    // The width and height appear only on the source side, because a texture copy doesn't scale
    // and the destination region has the same size. The first braces hold element, mip, x, y,
    // width and height, the second only element, mip, x and y.
    self->AddCopyTexture(source, {sourceElement, sourceMip, sourceX, sourceY, width, height}, destination,
                         {destinationElement, destinationMip, destinationX, destinationY}, mode);
}

void BindCopies()
{
    BindInternalCall<&BlitTexture>(COMMAND_BUFFER "Blit_Texture_Injected");
    BindInternalCall<&BlitKeys>(COMMAND_BUFFER "Blit_Identifier_Injected");
    BindInternalCall<&CopyTexture>(COMMAND_BUFFER "CopyTexture_Internal");
    BindInternalCall(
        COMMAND_BUFFER "ConvertTexture_Internal_Injected",
        [](Buffer self, Target source, int32_t sourceElement, Target destination, int32_t destinationElement)
        { self->AddConvertTexture(source, sourceElement, destination, destinationElement); });
    BindInternalCall(COMMAND_BUFFER "Internal_GenerateMips_Injected",
                     [](Buffer self, Target texture) { self->AddGenerateMips(texture); });
    // Unlike the other copies here, this one takes two render textures directly, not identifiers,
    // so it can't name a temporary texture or a built-in target.
    BindInternalCall(COMMAND_BUFFER "Internal_ResolveAntiAliasedSurface",
                     [](Buffer self, RenderTexture* source, RenderTexture* destination)
                     { self->AddResolveAntiAliasedSurface(source, destination); });
}

// Constructing this object hands the list of bindings to CoreInternalCalls. A new Bind function
// has to be called here too, or its script methods stay unbound. The five calls bind different
// names, so their order has no effect.
const CoreInternalCalls s_Calls(
    []
    {
        BindBuffer();
        BindTargets();
        BindTemporaryTextures();
        BindDraws();
        BindCopies();
    });
} // namespace
