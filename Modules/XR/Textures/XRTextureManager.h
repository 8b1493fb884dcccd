#pragma once

#include "Modules/XR/Display/XRRenderTextureDesc.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Threads/MessageRingBuffer.h"

#include <atomic>
#include <map>

class RenderTexture;
struct RenderSurfaceBase;

/// The textures that a display is drawn into. Its plug-in asks for them, on any thread, and brings native ones of its
/// own or leaves it to the engine:
///
///     uint32_t id;
///     if (textures.RequestCreateTexture(desc, id))
///         ...                                        // the next frame begins
///     RenderTexture* texture = textures.GetRenderTexture(id);
///
/// Numbers begin with 1, and are never used again. All but the requests is for the main thread; the render thread may
/// ask for descriptions as long as the main thread waits for it.
class XRTextureManager
{
public:
    XRTextureManager();
    XRTextureManager(const XRTextureManager&) = delete;

    // These may be called on any thread. They return false when too many requests wait already.
    bool RequestCreateTexture(const QuarnXRRenderTextureDesc& desc, uint32_t& id);
    bool RequestDestroyTexture(uint32_t id);

    /// Sets the samples of textures that leave it to the display. They are recreated when it changes.
    void SetMSAALevel(int32_t samples);

    bool HasRequests() const;
    /// Does what was requested. Called when the render thread has nothing to do.
    void ProcessTextureRequests();
    void DestroyAllTextures();

    /// Describes a texture with the native textures that the engine has made. Returns false when there is no such
    /// texture.
    bool QueryTextureDesc(uint32_t id, QuarnXRRenderTextureDesc& desc) const;
    RenderTexture* GetRenderTexture(uint32_t id) const; ///< null when there is none
    /// The other texture into whose depth this one draws. Null when it has a depth of its own, or none.
    RenderTexture* GetSharedDepthTexture(uint32_t id) const;
    bool HasDepth(uint32_t id) const;

private:
    struct Request
    {
        uint32_t id;
        QuarnXRRenderTextureDesc desc;
    };
    struct Record
    {
        PPtr<RenderTexture> texture; // scripts may destroy it
        QuarnXRRenderTextureDesc desc = {};
        // Surfaces of other textures into which this one draws
        const RenderSurfaceBase* color = nullptr;
        const RenderSurfaceBase* depth = nullptr;
        bool isColorNative = false; // the plug-in's own
        bool isDepthNative = false;
        bool hasDepth = false;
    };
    /// A texture for the graphics device, in the order in which it asks: see
    /// VRDeviceInterface::CreateEyeTextureResources.
    struct NativeSurface
    {
        void* texture;
        bool isShadingRateImage;
    };

    const Record* Find(uint32_t id) const;
    void TakeRequests(dynamic_array<Request>& requests);
    void AddForNewSamples(dynamic_array<Request>& requests);
    void Create(const Request& request);
    void SetUp(Record& record);
    void SetUpSamples(const QuarnXRRenderTextureDesc& desc, RenderTexture& texture) const;
    void SetUpColor(Record& record, uint32_t format) const;
    void SetUpDepth(Record& record, uint32_t format) const;
    uint32_t GetPlainFormat(const QuarnXRRenderTextureDesc& desc) const;
    static void StoreNativePointers(Record& record);
    static void DestroyTexture(PPtr<RenderTexture>& texture);

    void SetServesDevice(bool isServing);
    void* TakeNativeSurface(bool isShadingRateImage);

    MessageRingBuffer m_CreateRequests;
    MessageRingBuffer m_DestroyRequests;
    std::map<uint32_t, Record> m_Records; // in the order of their creation: some draw into older ones
    int32_t m_Samples = 0;
    bool m_HasNewSamples = false;
    dynamic_array<NativeSurface> m_NativeSurfaces; // while one texture is made
};
