#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Vector3f.h"

/// A tree of a terrain.
struct TreeInstance
{
    static const char* GetTypeString() { return "TreeInstance"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(position, "position");
        transfer.Transfer(widthScale, "widthScale");
        transfer.Transfer(heightScale, "heightScale");
        transfer.Transfer(rotation, "rotation");
        transfer.Transfer(color, "color");
        transfer.Transfer(lightmapColor, "lightmapColor");
        transfer.Transfer(index, "index");
    }

    Vector3f position = Vector3f::kZero; ///< from 0 to 1, over the terrain and its height
    float widthScale = 0;
    float heightScale = 0;
    float rotation = 0; ///< about the y axis, in radians
    ColorRGBA32 color;
    ColorRGBA32 lightmapColor;
    int32_t index = 0; ///< of its prototype, if there is one
};

struct TreePrototype
{
    static const char* GetTypeString() { return "TreePrototype"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(prefab, "prefab");
        transfer.Transfer(bendFactor, "bendFactor");
        transfer.Transfer(navMeshLod, "navMeshLod");
    }

    PPtr<GameObject> prefab;
    float bendFactor = 1;
    int32_t navMeshLod = INT32_MAX;
};

/// Stored among the details of the terrain, without a record of its own.
///
/// Provisional: nobody plants or draws them yet.
struct TreeDatabase
{
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_TreeInstances, "m_TreeInstances", kMetaNotInJSON);
        transfer.Transfer(m_TreePrototypes, "m_TreePrototypes");
    }

    dynamic_array<TreeInstance> m_TreeInstances;
    dynamic_array<TreePrototype> m_TreePrototypes;
};
