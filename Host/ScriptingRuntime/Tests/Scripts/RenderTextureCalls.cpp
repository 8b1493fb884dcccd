/*
 * Checks how render textures, custom render textures and fences behave towards scripts. The
 * longest check follows one texture through being described, created by first use, released and
 * created again, and watches what its RenderBuffer values refer to at each stage. Steps there
 * build on each other, because the active target and the created state carry over from one to the
 * next.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Drawing.h"
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;

namespace
{
void CheckRenderTextures()
{
    ExpectThrows<System::ArgumentException>([] { New<RenderTexture>(RenderTextureDescriptor{.width = -1}); });
    auto* texture = New<RenderTexture>(RenderTextureDescriptor{.width = 64, .height = 32});
    // Size and format can be read before any surface exists, and the width can still be changed.
    Expect(texture->GetWidth() == 64 && texture->GetDescriptor().height == 32 && !texture->IsCreated());
    for (const GraphicsFormat format : {GraphicsFormat::kRGBA8_SRGB, GraphicsFormat::kRGBA8_UNorm})
        Expect(New<RenderTexture>(RenderTextureDescriptor{.colorFormat = format})->GetDescriptor().colorFormat ==
               format);
    texture->SetWidth(48);
    Expect(texture->GetWidth() == 48);
    // Making the texture active creates its surfaces, with no call to Create.
    RenderTexture::SetActive(texture);
    Expect(RenderTexture::GetActive() == texture && texture->IsCreated());

    // Its surfaces, by themselves
    const RenderBuffer screen = (RenderTexture::SetActive(nullptr), Graphics::GetActiveColorBuffer());
    const RenderBuffer color = texture->GetColorBuffer(), depth = texture->GetDepthBuffer();
    Graphics::SetRenderTarget(color, depth);
    Expect(RenderTexture::GetActive() == texture);
    Expect(Graphics::GetActiveColorBuffer().GetNativeRenderBufferPtr() == color.GetNativeRenderBufferPtr());
    // Color and depth must belong together: the screen's color with the texture's depth is
    // refused.
    ExpectThrows<System::ArgumentException>([&] { Graphics::SetRenderTarget(screen, depth); });
    texture->Release();
    // Releasing the active texture also clears the active target. The buffers taken earlier now
    // give a null native pointer, so they follow the texture's state rather than keep an old
    // address.
    Expect(!RenderTexture::GetActive() && !color.GetNativeRenderBufferPtr());
    ExpectThrows<System::ArgumentException>([&] { Graphics::SetRenderTarget(color, depth); });

    // They are good again when it comes back. Until then others may lie where they did.
    auto* other = New<RenderTexture>(texture->GetDescriptor());
    // Another texture of the same description is created first, as it could take over the freed
    // surfaces. The old buffers must not come to refer to it.
    Expect(other->Create() && !color.GetNativeRenderBufferPtr() && !depth.GetNativeRenderBufferPtr());
    ExpectThrows<System::ArgumentException>([&] { Graphics::SetRenderTarget(color, depth); });
    Expect(texture->Create());
    // The same two values, taken before the release, work again and lead to the texture's new
    // surfaces.
    Graphics::SetRenderTarget(color, depth);
    void* const drawnInto = Graphics::GetActiveColorBuffer().GetNativeRenderBufferPtr();
    Expect(drawnInto == texture->GetColorBuffer().GetNativeRenderBufferPtr());
    texture->Release();

    RenderTexture* borrowed = RenderTexture::GetTemporary({.width = 8, .height = 8});
    RenderTexture::ReleaseTemporary(borrowed);
    // A returned temporary texture is handed out again when the same size is asked for.
    Expect(RenderTexture::GetTemporary({.width = 8, .height = 8}) == borrowed);
    // The texture was released above. Copying from it, or from null, returns false rather than
    // throwing.
    Expect(!Graphics::CopyTexture(texture, borrowed) && !Graphics::CopyTexture(nullptr, borrowed));
    ExpectThrows<System::ArgumentNullException>([&] { Graphics::Blit(texture, borrowed, nullptr); });

    // First what the texture itself lacks.
    static InternalCall<void(RenderTexture*, RenderTexture*, int32_t)> s_ConvertToEquirect(
        "QuarnEngine.RenderTexture::ConvertToEquirect");
    ExpectThrows<System::ArgumentException>([&] { s_ConvertToEquirect(texture, nullptr, 2); });
}

void CheckCustomRenderTextures()
{
    using Zone = CustomRenderTextureUpdateZone;
    auto* texture = New<CustomRenderTexture>(32, 16);
    Expect(texture->GetWidth() == 32 && !texture->GetMaterial());
    // The second zone differs from the default in its passIndex, which shows that both order and
    // content survive the round trip.
    auto* given = Array<Zone>::New({{}, {.passIndex = 3}});
    texture->SetUpdateZones(given);
    auto* found = New<List<Zone>>();
    texture->GetUpdateZones(found);
    Expect(found->Count() == 2 && (*found)[1].passIndex == 3);
    // Null removes all zones. Reading them then replaces what the list held, so its count drops
    // from 2 to 0.
    texture->SetUpdateZones(nullptr);
    texture->GetUpdateZones(found);
    Expect(found->Count() == 0);
    ExpectThrows<System::ArgumentNullException>([&] { texture->GetUpdateZones(nullptr); });
}

/// The device has none.
void CheckFences()
{
    static InternalCall<void*(int32_t, int32_t)> s_Create("QuarnEngine.Graphics::CreateGPUFenceImpl");
    static InternalCall<bool(void*)> s_HasPassed("QuarnEngine.Rendering.GraphicsFence::HasFencePassed_Internal");
    static InternalCall<int32_t(void*)> s_GetVersion("QuarnEngine.Rendering.GraphicsFence::GetVersionNumber");
    // No fence can be made, and a null one counts as passed, so code that waits for it goes on.
    // Asking for its version throws instead.
    Expect(!s_Create(0, 2) && s_HasPassed(nullptr));
    ExpectThrows<System::NullReferenceException>([] { s_GetVersion(nullptr); });
}

const auto s_RenderTextureCalls = Class<void>("Game.RenderTextureCalls")
                                      .StaticMethod("CheckRenderTextures", &CheckRenderTextures)
                                      .StaticMethod("CheckCustomRenderTextures", &CheckCustomRenderTextures)
                                      .StaticMethod("CheckFences", &CheckFences);
} // namespace
