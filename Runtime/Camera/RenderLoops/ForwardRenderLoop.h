#pragma once

#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/Camera/RenderLoopContext.h"
#include "Runtime/Camera/RenderLoops/ForwardShadows.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Lighting/Culling/ForwardLights.h"
#include "Runtime/Shaders/GrabPassRecord.h"

class SharedMaterialData;
class ShaderPass;
class SubShader;

/// The settings for one run of the forward loop.
struct ForwardRenderOptions
{
    bool isOpaque;                     ///< near objects go first
    const CullResults* cull = nullptr; ///< finds what throws shadows on the objects. Null: they receive none
    bool batchesDynamically = true;    ///< where the project allows it
    bool clearsTarget = false;         ///< after the shadow maps are drawn
    uint32_t setupFlags = 0;           ///< CameraRenderFlags with which the camera is set up again after shadow maps
    bool isVertexLit = false;          ///< the camera's rendering path: no light has a pass of its own
};

/// Draws objects by their lights: each with its main lights at once, then again for every further light.
///
///     RunForwardRenderLoop(context, context.m_OpaqueObjects, {.isOpaque = true, .clearsTarget = true});
///
/// The list is one of the context's, and gets the subshaders that are chosen. Main thread; render jobs do the drawing.
void RunForwardRenderLoop(RenderLoopContext& context, dynamic_array<RenderObjectData>& objects,
                          const ForwardRenderOptions& options);

/// A pass that draws an object.
struct ForwardPass
{
    ShaderPass* pass;
    uint32_t object;
    uint32_t node;
    uint32_t lighting; ///< in the loop's list
    uint16_t index;    ///< in the subshader
    bool isFirst;      ///< of its object
    bool isOneOfSeveral;
};

/// One run: the objects with their lights, and their passes in the order in which they are drawn. Shared by the jobs
/// that draw it.
class ForwardRenderLoop final : public SharedObject
{
public:
    ForwardRenderLoop(RenderLoopContext& context, dynamic_array<RenderObjectData>& objects,
                      const ForwardRenderOptions& options);

    void Prepare();
    void Render();

private:
    friend struct ForwardDrawJob;

    /// The properties that decide which passes an object has.
    struct PassSource
    {
        bool operator==(const PassSource&) const = default;

        const SharedMaterialData* material = nullptr;
        const SubShader* subShader = nullptr;
        uint32_t light = 0; ///< how it falls on the object, in bits
    };

    /// Returns false when the object has nothing that can be drawn.
    bool ChooseSubShader(RenderObjectData& object, bool& outIsVertexLit) const;
    void AddPasses(uint32_t object, uint32_t lighting, const SubShader& subShader, bool isVertexLit);
    void SortPasses();
    void ScheduleDrawJobs();

    const SharedObjectRef<RenderLoopContext> m_Context;
    const ForwardRenderOptions m_Options;
    dynamic_array<RenderObjectData>& m_Objects;                        ///< the context's
    dynamic_array<ForwardObjectLighting> m_Lighting{kMemTempJobAlloc}; ///< the first one is that of all unlit objects
    dynamic_array<ForwardLight> m_Lights{kMemTempJobAlloc};
    ForwardShadows m_Shadows;
    dynamic_array<bool> m_ReceivesShadows{kMemTempJobAlloc}; ///< each object
    dynamic_array<ForwardPass> m_Passes{kMemTempJobAlloc};
    PassSource m_LastSource; ///< what the last object's passes were made for; they lie here in m_Passes
    size_t m_FirstOfLastSource = 0;
    size_t m_EndOfLastSource = 0;
    Matrix4x4f m_WorldToClip;
    JobFence m_SortFence;
    GrabPassRecordMap m_GrabTextures{kMemTempJobAlloc};
    bool m_HasGrabPasses = false;
    bool m_HasPlainShadowMasks = true; ///< static objects throw no other shadows than the baked ones
};
