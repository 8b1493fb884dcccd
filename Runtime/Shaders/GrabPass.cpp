/*
 * Copies the pixels of the active target or the screen into borrowed textures and hands these to
 * shaders as properties, in one of two ways. ApplyGrabPassImmediate finds the texture, copies and
 * sets the property in a single call. PrepareGrabPass only finds the texture and fills a record,
 * from which ApplyPreparedGrabPass later copies the pixels and sets the property. Both ways get
 * their textures from GetGrabTexture, which remembers them in two file-level variables until
 * ReleaseGrabTextures or ForgetGrabTextures empties these.
 */
#include "Runtime/Shaders/GrabPass.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStack.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/GfxDevice/RenderThread/ClientRecords.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/GrabPassRecord.h"
#include "Runtime/Shaders/RuntimeShader/ShaderPass.h"

#include <algorithm>
#include <cmath>

namespace
{
const FastPropertyName s_GrabTexture("_GrabTexture");

struct NamedTexture
{
    FastPropertyName name;
    RenderTexture* texture;
};
RenderTexture* s_DefaultTexture = nullptr; // of the latest grab without a name
// Holds a name at most once, and only with a texture that could be had, so a name that failed is
// tried again at its next pass.
dynamic_array<NamedTexture> s_NamedTextures{kMemShader};

// A pass without a name and one that gives "_GrabTexture" itself count as the same.
FastPropertyName GetTextureName(const ShaderPass& pass)
{
    return pass.GetGrabTexture() == FastPropertyName() ? s_GrabTexture : pass.GetGrabTexture();
}

/// The texture is like the target, except for its size, its depth and its samples.
RenderTextureDesc GetGrabTextureDesc(Camera& camera, int32_t width, int32_t height)
{
    RenderTextureDesc desc;
    desc.width = width;
    desc.height = height;
    desc.depthStencilFormat = kFormatNone;
    bool isScaled;
    if (const RenderTexture* active = RenderTexture::GetActive())
    {
        const RenderTextureDesc& target = active->GetDescriptor();
        // Of a slice for each eye, shaders know only while both are drawn at once.
        const bool isSliceOfEye = target.dimension == kTexDim2DArray && camera.GetStereoEnabled() &&
                                  camera.GetSinglePassStereoMode() == kSinglePassStereoNone;
        // Otherwise the slices, dimension and VR usage keep the descriptor's defaults.
        if (!isSliceOfEye)
        {
            desc.volumeDepth = target.volumeDepth;
            desc.dimension = target.dimension;
            desc.vrUsage = target.vrUsage;
        }
        desc.colorFormat = active->GetColorFormat();
        isScaled = active->GetUseDynamicScale();
        if (isScaled) // the copy will be scaled, too, so it starts from the full size
        {
            // Undoes the scale of the target: if 1920 pixels are scaled to 960, a grab of 480
            // gives 480 * 1920 / 960 = 960. Doubles keep the product from overflowing and leave
            // the rounding to the end.
            desc.width = int32_t(std::lround(double(width) * target.width / active->GetScaledWidth()));
            desc.height = int32_t(std::lround(double(height) * target.height / active->GetScaledHeight()));
        }
    }
    else
    {
        desc.vrUsage = RenderBufferManager::Get()->GetStereoUsage();
        desc.colorFormat = GetCameraTargetGraphicsFormat(camera.m_UsingHDR, false);
        isScaled = camera.GetAllowDynamicResolution();
    }
    if (isScaled)
        desc.flags |= kRTFlagDynamicallyScalable;
    return desc;
}

// The texture is borrowed, and has to go back through ReleaseTempBuffer.
RenderTexture* GetTempGrabTexture(Camera& camera, int32_t width, int32_t height)
{
    RenderTexture* texture =
        RenderBufferManager::Get()->GetTempBufferFromDesc(GetGrabTextureDesc(camera, width, height));
    if (!texture)
        return nullptr;
    texture->SetName("GrabPass Temp");
    texture->Create();
    texture->SetTexelHeightSign(false);
    return texture;
}

/// Finds the texture for what `rect` holds. Returns null when it cannot be had. `outIsGrabbed` tells that the camera
/// has met this name before.
RenderTexture* GetGrabTexture(Camera& camera, const RectInt& rect, FastPropertyName name, bool& outIsGrabbed)
{
    outIsGrabbed = false;
    if (name == s_GrabTexture)
    {
        // The default name gives its last texture back and borrows anew each time, so the size
        // follows the rectangle. If that fails, s_DefaultTexture becomes null and holds on to
        // nothing that was returned.
        RenderBufferManager::Get()->ReleaseTempBuffer(s_DefaultTexture);
        return s_DefaultTexture = GetTempGrabTexture(camera, rect.width, rect.height);
    }
    const auto found = std::find_if(s_NamedTextures.begin(), s_NamedTextures.end(),
                                    [name](const NamedTexture& named) { return named.name == name; });
    // A known name gets its first texture again, even if the rectangle has another size by now.
    outIsGrabbed = found != s_NamedTextures.end();
    if (outIsGrabbed)
        return found->texture;
    RenderTexture* texture = GetTempGrabTexture(camera, rect.width, rect.height);
    if (texture)
        s_NamedTextures.push_back({name, texture});
    return texture;
}
} // namespace

// Without a current camera or a texture, outProperties stays as it was.
void ApplyGrabPassImmediate(const ShaderPass& pass, ShaderPropertySheet& outProperties)
{
    const RenderManager* manager = GetRenderManagerPtr();
    Camera* camera = manager ? manager->GetCurrentCamera() : nullptr;
    if (!camera)
        return;
    const FastPropertyName name = GetTextureName(pass);
    const RenderTexture* const active = RenderTexture::GetActive();
    // On the screen, what is drawn at present fills the viewport: a camera's part of it, or all of it below overlays.
    const RectInt rect =
        active ? RectInt(0, 0, active->GetScaledWidth(), active->GetScaledHeight()) : GetGfxDevice()->GetViewport();
    bool isGrabbed;
    RenderTexture* texture = GetGrabTexture(*camera, rect, name, isGrabbed);
    if (!texture)
        return;
    // The default name comes here with false each time, and so copies for each pass.
    if (!isGrabbed)
        texture->GrabPixels(rect.x, rect.y, rect.width, rect.height);
    outProperties.SetTextureAndScaleOffset(name, texture, Vector2f(1, 1), Vector2f(0, 0));
}

// The first pass of a name makes the record, and later ones with the same map return at once. No
// pixels are copied yet, since what the texture has to show may still be waiting to be drawn.
bool PrepareGrabPass(GrabPassRecordMap& records, const ShaderPass& pass, Camera& camera)
{
    const FastPropertyName name = GetTextureName(pass);
    if (records.Find(name))
        return true;
    // The camera's view fills the texture, since shaders only know places in that view.
    RectInt rect;
    if (!camera.GetStereoEnabled())
        rect = RectfToRectInt(camera.GetRenderRectangle());
    else if (const RenderTexture* target = camera.GetCurrentTargetTexture())
        rect = RectInt(0, 0, target->GetScaledWidth(), target->GetScaledHeight());
    bool isGrabbed;
    RenderTexture* texture = GetGrabTexture(camera, rect, name, isGrabbed);
    const RenderSurfaceHandle surface = texture ? texture->GetColorSurface() : nullptr;
    // This comes before FindOrAdd, so that a failure leaves no empty record, which the check at
    // the top would take for a prepared one.
    if (!surface)
        return false;
    texture->ClampRectToSize(rect.x, rect.y, rect.width, rect.height);

    GrabPassRecord& record = records.FindOrAdd(name);
    record.surface = surface;
    record.rectangle = rect;
    record.isDefaultName = name == s_GrabTexture;
    // If the camera has met the name outside this map, for instance in an immediate pass, the flag
    // keeps ApplyPreparedGrabPass from copying over those pixels.
    record.isGrabbed = isGrabbed;
    record.properties.SetTextureAndScaleOffset(name, texture, Vector2f(1, 1), Vector2f(0, 0));
    // Passes that are applied with the shared properties find the texture this way, without the
    // record.
    GetGlobalShaderProperties().sheet.CopyTextureFrom(name, record.properties);
    return true;
}

void ApplyPreparedGrabPass(const ShaderPass& pass, const GrabPassRecordMap& records, ShaderPropertySheet& outProperties)
{
    const FastPropertyName name = GetTextureName(pass);
    GrabPassRecord* record = records.Find(name);
    // A pass for which PrepareGrabPass returned false has no record, and its property is left
    // alone.
    if (!record)
        return;
    // Three passes of the default name make three copies into one surface, each over the last.
    // Three of another name make one copy, or none if the record began as grabbed.
    if (record->isDefaultName || !record->isGrabbed)
    {
        // The main thread has prepared it, but native graphics jobs draw on the real device.
        GfxDevice& device = *GetGfxDevice();
        const RenderSurfaceHandle surface =
            device.IsClientDevice() ? record->surface : ForRealDevice(device, record->surface);
        const RectInt& rect = record->rectangle;
        RenderTexture::GrabPixelsIntoSurface(surface, nullptr, rect.x, rect.y, rect.width, rect.height);
        // The map is const, but its records are not. Nothing locks this flag, so passes that share
        // a map have to be applied one after another.
        record->isGrabbed = true;
    }
    outProperties.CopyTextureFrom(name, record->properties);
}

// The pointers must go along with the textures: a name left in the list would count as grabbed for
// the next camera, which would then read a texture that has been given back.
void ReleaseGrabTextures()
{
    RenderBufferManager::Get()->ReleaseTempBuffer(s_DefaultTexture);
    for (const NamedTexture& named : s_NamedTextures)
        RenderBufferManager::Get()->ReleaseTempBuffer(named.texture);
    ForgetGrabTextures();
}

// Gives nothing back to the RenderBufferManager, so textures that are still borrowed need
// ReleaseGrabTextures instead.
void ForgetGrabTextures()
{
    s_DefaultTexture = nullptr;
    s_NamedTextures.clear();
}
