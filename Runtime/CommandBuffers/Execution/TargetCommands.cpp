/*
 * Binds render targets, random write targets, viewport and scissor, and manages temporary textures
 * and their settings. Commands that name a texture resolve it through FindTarget, which tells a
 * texture that was lost from one that is validly absent. Both commands that set render targets
 * fill in a Targets and end in SetTargets, which creates the textures and applies the load and
 * store actions. Along the way the code records what it changed, in m_HasChangedTargets,
 * m_HasChangedScissor and m_ShadowTextures, so that other code can act on it.
 */
#include "Runtime/Camera/StereoView.h"
#include "Runtime/CommandBuffers/Execution/CommandBufferExecution.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/GraphicsHelper.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"

#include <algorithm>

// Commands that set render targets, and borrow textures for them.

using namespace RenderingCommands;

// Returns false if the command should be skipped. True with a null texture is a valid answer,
// meaning that the target has no RenderTexture; callers that need one must test for null
// themselves.
bool CommandBufferExecution::FindTarget(const TextureSlot& slot, const char* command, RenderTexture*& texture) const
{
    Texture* found = m_State.GetTargetTexture(slot.slot);
    // A recorded ID other than 0 means that a texture was given. If it cannot be found now, it has
    // been destroyed, and the command must not fall back to another target.
    const bool isGone = !found && m_State.GetCommands().targetTextures[slot.slot] != 0;
    if (isGone || !m_State.GetAndCheckRT(slot.type, slot.nameID, command, found))
        return false;
    texture = dynamic_object_cast<RenderTexture>(found);
    // A texture of another kind leaves the cast null while found is not, and so counts as failure.
    return texture || !found;
}

// --- Setting them ---

struct CommandBufferExecution::Targets
{
    // Only the first colorCount entries are used, and any of them may be null.
    RenderTexture* colors[kMaxSupportedRenderTargets];
    uint32_t colorCount;
    RenderTexture* depth;
    RenderTargetPart part;
    // Points at colorCount actions inside the command, as does colorStore, so the command must
    // outlive this struct.
    const GfxLoadAction* colorLoad;
    const GfxStoreAction* colorStore;
    GfxLoadAction depthLoad;
    GfxStoreAction depthStore;
    uint32_t flags; ///< RenderTargetFlags
};

/// Changes the actions that the surface's owner has chosen, as far as a command wants others.
static void ChooseActions(GfxLoadAction wantedLoad, GfxStoreAction wantedStore, GfxLoadAction& load,
                          GfxStoreAction& store)
{
    // Only the wish to drop the old contents is taken over; any other load action leaves the one
    // already chosen.
    if (wantedLoad == kGfxLoadDontCare)
        load = wantedLoad;
    const bool isResolve = wantedStore == kGfxStoreResolve || wantedStore == kGfxStoreAndResolve;
    // A store that resolves needs support by the device. Without it, a wanted kGfxStoreResolve
    // leaves the present action alone, while a plain store still replaces it.
    if (!isResolve || GetGraphicsCaps().m_HasStoreAndResolveAction)
        store = wantedStore;
}

void CommandBufferExecution::SetTargets(const Targets& targets)
{
    RenderSurfaceHandle colors[kMaxSupportedRenderTargets] = {};
    // A texture that is missing or cannot be created leaves a null surface at its index, so the
    // others keep their positions.
    for (uint32_t i = 0; i < targets.colorCount; ++i)
        if (RenderTexture* texture = targets.colors[i]; texture && texture->Create())
            colors[i] = texture->GetColorSurface();
    const bool hasDepth = targets.depth && targets.depth->Create();
    const RenderSurfaceHandle depth = hasDepth ? targets.depth->GetDepthSurface() : nullptr;

    const RenderTargetPart& part = targets.part;
    // Has to come first, as it fills in the actions that ChooseActions then adjusts.
    RenderTargetSetup setup = RenderTexture::BuildRenderTargetSetup(targets.colorCount, colors, depth, part.mipLevel,
                                                                    part.cubeFace, part.depthSlice, 0);
    for (uint32_t i = 0; i < targets.colorCount; ++i)
        ChooseActions(targets.colorLoad[i], targets.colorStore[i], setup.colorLoadActions[i],
                      setup.colorStoreActions[i]);
    ChooseActions(targets.depthLoad, targets.depthStore, setup.depthLoadAction, setup.depthStoreAction);
    setup.flags |= targets.flags;
    // The first colour texture stands for the whole set, or the depth texture if there are no
    // colours. It is passed on only if it was really created.
    RenderTexture* const owner = targets.colorCount > 0 ? targets.colors[0] : targets.depth;
    RenderTexture::ApplyRenderTargetSetup(setup, owner && owner->IsCreated() ? owner : nullptr, 0);
    // Blit reads this to know whether the camera's targets must be restored before their image is
    // taken.
    m_HasChangedTargets = true;
}

void CommandBufferExecution::Execute(const SetRenderTarget& command)
{
    RenderTexture* texture;
    // The same texture supplies both colour and depth. The flags are not named and are therefore
    // 0.
    if (FindTarget(command.target, "SetRenderTarget", texture))
        SetTargets({.colors = {texture},
                    .colorCount = 1,
                    .depth = texture,
                    .part = command.part,
                    .colorLoad = &command.colorLoad,
                    .colorStore = &command.colorStore,
                    .depthLoad = command.depthLoad,
                    .depthStore = command.depthStore});
}

void CommandBufferExecution::Execute(const SetRTBuffers& command)
{
    Targets targets = {.colorCount = uint32_t(command.colorCount),
                       .part = command.part,
                       .colorLoad = command.colorLoad,
                       .colorStore = command.colorStore,
                       .depthLoad = command.depthLoad,
                       .depthStore = command.depthStore};
    // Every target is resolved before anything is set, so one that is lost leaves the present
    // targets untouched.
    for (uint32_t i = 0; i < targets.colorCount; ++i)
        if (!FindTarget({command.colorSlots[i], command.colorTypes[i], command.colorNameIDs[i]},
                        "SetRenderTarget color buffer", targets.colors[i]))
            return;
    if (!FindTarget(command.depth, "SetRenderTarget depth buffer", targets.depth))
        return;
    // The command's bits are translated one by one, as they are a different set from the device's
    // flags.
    targets.flags = (command.flags & kReadOnlyDepth ? uint32_t(kRenderTargetReadOnlyDepth) : 0) |
                    (command.flags & kReadOnlyStencil ? uint32_t(kRenderTargetReadOnlyStencil) : 0);
    SetTargets(targets);
}

void CommandBufferExecution::Execute(const SetRandomWriteTargetTexture& command)
{
    RenderTexture* texture;
    if (!FindTarget(command.target, "SetRWTexture target", texture))
        return;
    // A null texture is no error: it clears the binding at this index. A texture without random
    // write also clears it, but with a message.
    const bool isWritable = texture && texture->GetEnableRandomWrite();
    if (texture && !isWritable)
        LogStringOnce(core::Format("CommandBuffer: RenderTexture '%s' cannot be used with SetRandomWriteTarget because "
                                   "it does not have random write enabled",
                                   texture->GetName()),
                      kError);
    // Create runs only for writable textures, and its failure binds kNoTextureID too.
    m_Device.SetRandomWriteTargetTexture(command.index,
                                         isWritable && texture->Create() ? texture->GetTextureID() : kNoTextureID);
}

void CommandBufferExecution::Execute(const SetRandomWriteTargetBuffer& command)
{
    // The counter starts again at 0 before binding, unless the command asks to keep it.
    if (command.hasCounter && !command.keepsCounter)
        m_Device.SetBufferCounterValue(command.buffer, 0);
    m_Device.SetRandomWriteTargetBuffer(command.index, command.buffer);
}

void CommandBufferExecution::Execute(const ClearRandomWriteTargets&)
{
    m_Device.ClearRandomWriteTargets();
}

void CommandBufferExecution::Execute(const ClearRenderTarget& command)
{
    GraphicsHelper::Clear(command.clearFlags, command.color, command.depth, command.stencil);
}

// --- Which part of them ---

void CommandBufferExecution::Execute(const SetViewport& command)
{
    m_Device.SetViewport(command.rect);
}

void CommandBufferExecution::Execute(const EnableScissor& command)
{
    m_Device.SetScissorRect(command.rect);
    // Set when scissoring is turned off as well, since that is just as much a change from the
    // state before.
    m_HasChangedScissor = true;
}

void CommandBufferExecution::Execute(const DisableScissor&)
{
    m_Device.DisableScissor();
    m_HasChangedScissor = true;
}

// --- Borrowed textures ---

static VRTextureUsage GetPresentVRUsage(GfxDevice& device)
{
    // Textures of the device's own kind take precedence over the single-pass setting.
    if (GetStereoView().hasTexturesOfItsOwnKind)
        return kVRUsageDeviceSpecific;
    return device.GetSinglePassStereo() != kSinglePassStereoNone ? kVRUsageTwoEyes : kVRUsageNone;
}

void CommandBufferExecution::Execute(const GetTemporaryRT& command)
{
    // A copy, because the usage depends on the stereo mode at execution and the recorded command
    // stays unchanged.
    RenderTextureDesc desc = command.desc;
    if (command.isForPresentEyes)
        desc.vrUsage = GetPresentVRUsage(m_Device);
    RenderTexture* const texture = RenderBufferManager::Get()->GetTempBufferFromDesc(desc);
    if (!texture)
        return;
    if (!texture->Create())
    {
        // The buffer was already taken from the manager, so it must be given back if it cannot be
        // created.
        RenderBufferManager::Get()->ReleaseTempBuffer(texture);
        return;
    }
    texture->SetFilterMode(command.filterMode);
    // Registered under its name so that later commands can find and release it, and also set as a
    // global so that shaders can read it.
    m_State.AddTemporaryTexture(command.name, *texture);
    m_Globals.sheet.SetTexture(command.name, texture);
}

void CommandBufferExecution::Execute(const ReleaseTemporaryRT& command)
{
    m_State.ReleaseTemporaryTexture(command.name);
}

// --- How they are read, and where they lie ---

void CommandBufferExecution::Execute(const SetShadowSamplingMode& command)
{
    RenderTexture* texture;
    // Unlike setting targets, this needs an actual texture, so null ends the command too.
    if (!FindTarget(command.texture, "Shadowmap", texture) || !texture)
        return;
    if (!texture->IsDepthOnly())
        LogWarningObject(texture->GetInstanceID(),
                         "CommandBuffer.SetShadowSamplingMode should be used on a depth-only texture.");
    texture->SetShadowSamplingMode(command.mode);
    const int32_t instanceID = texture->GetInstanceID();
    // The filter mode is noted only the first time a texture comes up. If a bilinear texture is
    // set to raw depth twice, the second command already finds point filtering, and noting that
    // would lose the original mode.
    if (std::ranges::find(m_ShadowTextures, instanceID, &ShadowTexture::instanceID) == m_ShadowTextures.end())
        m_ShadowTextures.push_back({instanceID, texture->GetSettings().m_FilterMode});
    // Must follow the note above, which has to see the filter mode from before.
    if (command.mode == kShadowSamplingRawDepth)
        texture->SetFilterMode(kTexFilterPoint);
}

/// Hints as devices know them that have memory of several kinds.
enum FastMemoryHint : uint32_t
{
    // The values are passed on as numbers, 0 for moving in and 1 for moving out, so their order
    // matters.
    kSwitchInto,
    kSwitchOut
};
// All bits set, so the hint covers every surface of the texture.
constexpr uint32_t kAllSurfaces = ~0U;

void CommandBufferExecution::Execute(const SwitchIntoFastMemory& command)
{
    RenderTexture* texture;
    if (FindTarget(command.texture, "SwitchIntoFastMemory", texture) && texture)
        texture->SetSurfaceAttachmentHints(kAllSurfaces, kSwitchInto, command.flags, command.copiesContents,
                                           command.residency);
}

void CommandBufferExecution::Execute(const SwitchOutOfFastMemory& command)
{
    RenderTexture* texture;
    // Moving out takes neither flags nor residency, so both are passed as 0.
    if (FindTarget(command.texture, "SwitchOutOfFastMemory", texture) && texture)
        texture->SetSurfaceAttachmentHints(kAllSurfaces, kSwitchOut, 0, command.copiesContents, 0);
}
