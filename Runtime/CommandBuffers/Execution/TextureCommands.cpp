/*
 * Copies, converts, resolves and blits textures. Sources are resolved through FindReadTexture,
 * which accepts any kind of texture, and targets mostly through FindTarget, which accepts only
 * render textures. Blit is the most involved: it settles source, destination and slices, restores
 * the camera's targets if its image is needed, and then picks a plain copy, a draw with a
 * material, or a detour for tonemapped displays. Blit and ConvertTexture also set
 * m_HasChangedTargets, which a later Blit relies on.
 */
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/CommandBuffers/Execution/CommandBufferExecution.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTextures/CopyTexture.h"
#include "Runtime/Modules/VirtualTexturingModuleInterface.h"
#include "Runtime/Shaders/Material.h"

using namespace RenderingCommands;

bool CommandBufferExecution::FindReadTexture(const TextureSlot& slot, const char* command, Texture*& texture) const
{
    texture = m_State.GetReadTexture(slot.slot);
    if (texture)
        return true;
    // As in FindTarget, an ID other than 0 without a texture means that it was destroyed, so
    // nothing else is tried. True may still come with a null texture if the slot names a target
    // that has none.
    const bool isGone = m_State.GetCommands().readTextures[slot.slot] != 0;
    return !isGone && m_State.GetAndCheckRT(slot.type, slot.nameID, command, texture);
}

// --- Copies ---

static bool Copy(const CopyTexture& command, Texture* source, Texture* destination)
{
    // Used by the modes that work on a single mip level; the others take the textures directly.
    const TextureLevel from = {source, command.sourceElement, command.sourceMip};
    const TextureLevel to = {destination, command.destinationElement, command.destinationMip};
    switch (command.mode)
    {
    case CopyTexture::kWhole:
        return Graphics::CopyTexture(source, destination);
    case CopyTexture::kElement:
        return Graphics::CopyTextureSliceAllMips(source, command.sourceElement, destination,
                                                 command.destinationElement);
    case CopyTexture::kElementAndMip:
        return Graphics::CopyTextureSlice(from, to);
    case CopyTexture::kRegion:
        return Graphics::CopyTextureRegion(from,
                                           RectInt(command.sourceX, command.sourceY, command.width, command.height), to,
                                           command.destinationX, command.destinationY);
    // A mode that is not known copies nothing and counts as failed, so the caller does not mark
    // the destination as changed.
    default:
        return false;
    }
}

void CommandBufferExecution::Execute(const CopyTexture& command)
{
    Texture *source, *destination;
    if (!FindReadTexture(command.source, "Copy source", source) ||
        !FindReadTexture(command.destination, "Copy destination", destination))
        return;
    // A render texture may not have its surface yet, and the copy needs one to write to.
    if (auto* target = dynamic_object_cast<RenderTexture>(destination))
        target->Create();
    // The count goes up only after a copy that succeeded, so users of the texture are not told of
    // changes that did not happen.
    if (Copy(command, source, destination))
        destination->IncrementUpdateCount();
}

void CommandBufferExecution::Execute(const ConvertTexture& command)
{
    Texture* const source = m_State.GetReadTexture(command.source);
    Texture* const destination = m_State.GetReadTexture(command.destination);
    if (!source || !destination)
        return;
    Graphics::ConvertTextureSlice(source, command.sourceElement, destination, command.destinationElement);
    // Makes a later Blit restore the camera's targets before it takes their image.
    m_HasChangedTargets = true;
}

void CommandBufferExecution::Execute(const GenerateMips& command)
{
    RenderTexture* texture;
    if (FindTarget(command.texture, "GenerateMips", texture) && texture)
        texture->GenerateMips();
}

void CommandBufferExecution::Execute(const ResolveAntiAliasedSurface& command)
{
    RenderTexture* const source = PPtr<RenderTexture>(command.source);
    RenderTexture* const destination = PPtr<RenderTexture>(command.destination);
    // With two textures, source is resolved into destination. A destination ID of 0 means that
    // none was given, and source resolves itself; an ID whose texture is gone does nothing.
    if (source && destination)
        source->ResolveAATo(destination);
    else if (source && command.destination == 0)
        source->ResolveAA();
}

void CommandBufferExecution::Execute(const IncrementUpdateCount& command)
{
    Texture* texture;
    // The active target is ruled out before the lookup, so it gives no message either.
    if (command.texture.type != kBuiltinRTCurrentActive &&
        FindReadTexture(command.texture, "IncrementUpdateCount", texture) && texture)
        texture->IncrementUpdateCount();
}

void CommandBufferExecution::Execute(const ProcessVTFeedback& command)
{
    RenderTexture* texture;
    VirtualTexturingModuleInterface* const virtualTexturing = GetVirtualTexturingModuleInterface();
    if (FindTarget(command.texture, "ProcessVTFeedback", texture) && texture && virtualTexturing)
        virtualTexturing->ProcessFeedback(command.resolver, *texture, command.slice, command.mip,
                                          {command.x, command.y, command.width, command.height});
}

// --- Blits ---

static bool IsForBothEyes(const Texture* texture)
{
    // Both tests matter: an array may hold something other than eyes, and only with an eye in each
    // slice does it make sense to blit all slices.
    return texture && texture->GetDimension() == kTexDim2DArray && texture->GetVRUsage() == kVRUsageTwoEyes;
}

/// A display that shows more than others gets the colours from a texture that can hold them all.
static void BlitTonemapped(const Texture* source, RenderTexture* destination, Material& material,
                           const Graphics::BlitOptions& options)
{
    // No destination means the back buffer, whose size is used instead.
    const RenderSurfaceBase& surface =
        destination ? *destination->GetColorSurface() : *GetGfxDevice()->GetBackBufferColorSurface();
    RenderBufferManager& buffers = *RenderBufferManager::Get();
    // Half-float colours can hold values above 1, and no depth format is asked for. Without the
    // texture, the blit is dropped.
    RenderTexture* const colors =
        buffers.GetTempBuffer(surface.width, surface.height, kFormatNone, kFormatRGBA16_SFloat);
    if (!colors)
        return;
    // Pass, scale and offset are used up in this first step. The copy after it gets only the
    // destination slice, as a scale of 0.5 applied twice would end up as 0.25.
    Graphics::Blit(source, colors, material, {.pass = options.pass, .scale = options.scale, .offset = options.offset});
    Graphics::BlitCopy(colors, destination, Graphics::kAllSlices, {.destinationSlice = options.destinationSlice});
    buffers.ReleaseTempBuffer(colors);
}

void CommandBufferExecution::Execute(const Blit& command)
{
    Material* const material = m_State.GetMaterial(command.material);
    // A material that was given but is gone skips the blit, instead of turning it into a plain
    // copy. Without a given material, the plain copy is what was asked for.
    if (!material && m_State.GetCommands().materials[command.material] != 0)
        return;
    Texture* source;
    // With a material, the active target is taken from the saved targets, and not looked up. The
    // result may be null, which is dealt with below.
    if (command.source.type == kBuiltinRTCurrentActive && material)
        source = m_Saved.targets.GetTexture();
    else if (!FindReadTexture(command.source, "Blit source", source))
        return;
    RenderTexture* destination;
    if (!FindTarget(command.destination, "Blit destination", destination))
        return;

    Graphics::BlitOptions options = {.pass = command.pass,
                                     .destinationSlice = command.destinationSlice,
                                     .scale = command.scale,
                                     .offset = command.offset};
    int32_t sourceSlice = command.sourceSlice;
    // Textures that hold both eyes are blitted as a whole, whatever slices the command names.
    // Otherwise, drawing into the active target keeps to the slice that is active now.
    if (IsForBothEyes(source) && IsForBothEyes(destination))
        sourceSlice = options.destinationSlice = Graphics::kAllSlices;
    else if (command.destination.type == kBuiltinRTCurrentActive)
        options.destinationSlice = m_Device.GetActiveDepthSlice();
    // Without a texture, the camera's image can only be taken from what is drawn into.
    const bool isCameraImage = !source && (command.source.type == kBuiltinRTCameraTarget ||
                                           (command.source.type == kBuiltinRTCurrentActive && material));
    // Earlier commands may have set other targets, and the image would then be taken from those.
    // This must come before BorrowCameraImage.
    if (isCameraImage && m_HasChangedTargets)
        m_Saved.targets.Restore();
    m_HasChangedTargets = true;
    // Only a blit with a material needs the image as a texture; the plain copy is handed the null
    // source.
    RenderTexture* const image = isCameraImage && material ? Graphics::BorrowCameraImage() : nullptr;
    if (image)
        source = image;
    // The source slice is passed on only here; blits with a material do not use it.
    if (!material)
        Graphics::BlitCopy(source, destination, sourceSlice, options);
    else if (Graphics::IsTonemapped(destination))
        BlitTonemapped(source, destination, *material, options);
    else
        Graphics::Blit(source, destination, *material, options);
    // Gives back just the borrowed image, and not source, which may belong to someone else.
    RenderBufferManager::Get()->ReleaseTempBuffer(image);
}
