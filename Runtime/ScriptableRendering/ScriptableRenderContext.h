#pragma once

#include "Runtime/CommandBuffers/ExecuteCommandBuffer.h"
#include "Runtime/ScriptableRendering/PreparedRendererList.h"
#include "Runtime/ScriptableRendering/RendererList.h"
#include "Runtime/ScriptableRendering/ScriptableRenderPass.h"
#include "Runtime/ScriptableRendering/ShadowCasterList.h"

#include <functional>
#include <memory>
#include <vector>

class Camera;
enum StereoEye : uint32_t;

/// Lets a game's own render pipeline draw. It lives for one call of the pipeline, and scripts hold its address
/// meanwhile: they cull, say what is to be drawn, and then have it done:
///
///     const ScriptableCullResults* seen = context.Cull(parameters);
///     context.SetupCameraProperties(camera);
///     context.ExecuteCommandBuffer(clear, kGraphicsQueue);
///     context.DrawRenderers({seen, drawing, filter});
///     context.Submit();                                 // nothing is drawn before
///
/// Main thread only.
class ScriptableRenderContext
{
public:
    explicit ScriptableRenderContext(const dynamic_array<Camera*>& cameras);
    ScriptableRenderContext(const ScriptableRenderContext&) = delete;
    ~ScriptableRenderContext();

    /// The cameras that the pipeline is to draw.
    const dynamic_array<Camera*>& GetCameras() const { return m_Cameras; }

    /// The results stay until the context goes. Returns null, with an error in the log, when the parameters are
    /// invalid.
    ScriptableCullResults* Cull(const ScriptableCullingParameters& parameters);

    // --- Lists, for command buffers. Each can be drawn once, until the next Submit has ended. Jobs prepare them at
    // once. ---

    RendererList CreateRendererList(const RendererListDescription& description);
    RendererList CreateShadowRendererList(const ShadowDrawingSettings& settings);
    struct SkyboxSettings
    {
        enum Matrices : int32_t
        {
            kOfCamera,
            kGiven,
            kGivenForEyes
        };
        int32_t camera; ///< instance ID
        Matrices matrixMode;
        Matrix4x4f matrices[4]; ///< view and projection, for one eye or both
    };
    RendererList CreateSkyboxRendererList(const SkyboxSettings& settings);
    /// Whether the list can still be drawn. It may come from any context.
    static bool IsValid(const RendererList& list);
    enum ListStatus : int32_t
    {
        kListInvalid = -2,
        kListEmpty = 0, ///< or drawn already
        kListPopulated = 1
    };
    ListStatus QueryStatus(const RendererList& list) const;
    /// Draws it where it stands in the command buffer that Submit carries out.
    void DrawList(const RendererList& list);

    // --- What Submit does, one after the other. Cameras may be gone by then: that does nothing. ---

    void DrawRenderers(const RendererListDescription& description);
    void DrawShadows(const ShadowDrawingSettings& settings);
    /// Takes the buffer's commands as they are now: what is added later doesn't count.
    void ExecuteCommandBuffer(const RenderingCommandBuffer& buffer, uint32_t queue);
    void SetupCameraProperties(const Camera& camera);
    void SetupStereoCameraProperties(const Camera& camera, StereoEye eye);
    void EndStereoRender(const Camera& camera, StereoEye eye, bool isLastPass);
    void StartMultiEye(const Camera& camera, StereoEye eye);
    void StopMultiEye(const Camera& camera);
    void DrawSkybox(const Camera& camera);
    void DrawUIOverlay(const Camera& camera);
    void InvokeOnRenderObject();

    // Passes, whose sub-passes draw into some of the pass's targets each. The log names what can't be done.

    void BeginRenderPass(const ScriptableRenderPass::Size& size,
                         std::span<const ScriptableRenderPass::Attachment> attachments, int32_t depthAttachment);
    void BeginSubPass(const SubPass& subPass);
    void EndRenderPass();
    /// Returns false, with a warning in the log, when command buffers do something in the middle of a pass that would
    /// end it.
    bool AreRenderPassesValid() const;

    void Submit();

    // Scripts may keep addresses for too long: ask before using one.
    static bool IsAlive(const ScriptableRenderContext* context);
    /// Returns null when no living context has them.
    static ScriptableCullResults* FindCullResults(const ScriptableCullResults* results);
    /// The one that the list belongs to; null when that has gone, or has been submitted.
    static ScriptableRenderContext* FindContext(const RendererList& list);

private:
    /// The entries of lists that were drawn, or can't be, are null.
    struct RenderersEntry
    {
        PreparedRendererList* list;
        bool isDrawn;
    };
    /// There is an entry for each light, which all parts of its shadow map share.
    struct CastersEntry
    {
        const ScriptableCullResults* cullResults;
        int32_t lightIndex;
        uint32_t usesRenderingLayers;
        uint32_t casterFilter;
        SharedObjectRef<ShadowCasterList> casters;
    };
    struct ShadowEntry
    {
        SharedObjectRef<ShadowCasterList> casters; ///< null: the light throws none
        ShadowSplitData split;
        bool isDrawn;
    };

    template <class Function>
    void AddCameraCommand(const Camera& camera, Function function);
    uint32_t AddShadows(const ShadowDrawingSettings& settings);
    size_t GetListCount(uint32_t type) const;
    RendererList MakeHandle(size_t count, RendererListType type);
    void DrawRenderers(uint32_t index);
    void DrawSkybox(const SkyboxSettings& settings);
    void SetCurrentTarget(Camera& camera);
    void ReleaseLists();

    static inline std::vector<ScriptableRenderContext*> s_Contexts; ///< that live
    static inline uint32_t s_LastGeneration = 0;

    const dynamic_array<Camera*>& m_Cameras;
    uint32_t m_Generation = ++s_LastGeneration; ///< a new one after each Submit
    std::vector<std::function<void()>> m_Commands;
    bool m_IsSubmitting = false;
    dynamic_array<RenderersEntry> m_Renderers{kMemTempJobAlloc};
    std::vector<CastersEntry> m_Casters;
    std::vector<ShadowEntry> m_Shadows;
    dynamic_array<SkyboxSettings> m_Skyboxes{kMemTempJobAlloc};
    std::vector<std::unique_ptr<ScriptableCullResults>> m_CullResults;
    dynamic_array<TemporaryRenderTexture> m_TemporaryTextures{kMemTempJobAlloc};
    std::shared_ptr<ScriptableRenderPass> m_DescribedPass; ///< that has not ended yet
    std::vector<SharedObjectRef<RenderingCommandBuffer>> m_CommandBuffersInPasses;
    ScriptableRenderPass* m_RunningPass = nullptr;
    bool m_HasBegunSubPass = false;
    RenderTexture* m_CameraTarget = nullptr; ///< of the camera that was set up last
};
