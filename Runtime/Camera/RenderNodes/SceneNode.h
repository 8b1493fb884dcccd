#pragma once

#include "Runtime/Graphics/Renderers/BaseRenderer.h"

/// The properties of a renderer that culling reads, close together. Bounds lie in an array of their own.
struct SceneNode
{
    static constexpr int32_t kNoOcclusionIndex = -1;

    SceneNode() = default; // not initialised
    SceneNode(BaseRenderer* inRenderer, uint32_t inLayer)
        : renderer(inRenderer)
        , layer(inLayer)
        , occlusionIndex(kNoOcclusionIndex)
        , lodManager(0)
        , lodMask(0)
        , isDynamicOccludee(1)
        , isForceRenderingOff(inRenderer && inRenderer->IsForceRenderingOff())
        , type(inRenderer ? inRenderer->GetRendererType() : kRendererUnknown)
        , lodGroup(0)
        , wantsWillRenderObject(0)
        , isRemovalPending(0)
        , shadowCastingMode(0)
    {
    }

    BaseRenderer* renderer; ///< null: keeps the place of a static object whose renderer is not there
    uint32_t layer;
    int32_t occlusionIndex; ///< the static object's index in the baked occlusion data
    uint16_t lodManager;
    uint8_t lodMask; ///< the levels of its LOD group to which the renderer belongs
    uint8_t isDynamicOccludee : 1;
    uint8_t isForceRenderingOff : 1;
    uint8_t type : 6;                   ///< RendererType
    uint32_t lodGroup : 28;             ///< 0: none
    uint32_t wantsWillRenderObject : 1; ///< a script on its game object has "OnWillRenderObject"
    uint32_t isRemovalPending : 1;      ///< its renderer has left, while the scene was locked
    uint32_t shadowCastingMode : 2;
};
static_assert(sizeof(SceneNode) == 24);

/// Nodes to be culled together. They must stay until the cull and what is made of it have been used.
struct SceneNodeList
{
    const AABB* bounds = nullptr;
    const SceneNode* nodes = nullptr;
    size_t count = 0;
};
