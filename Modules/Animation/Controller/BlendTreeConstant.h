#pragma once

#include "Modules/Animation/Data/OffsetPtr.h"
#include "Runtime/Math/Vector2f.h"

constexpr uint32_t kNoClip = ~0U;
constexpr uint32_t kNoParameterID = ~0U;
constexpr int32_t kNoParameter = -1; ///< in place of its index among those of its type

/// The rules by which the children of a node count.
enum BlendType : uint32_t
{
    kBlend1D,                  ///< thresholds of one parameter
    kBlendSimpleDirectional,   ///< places in the plane of two parameters, each in another direction
    kBlendFreeformDirectional, ///< places in the plane, several in one direction
    kBlendFreeformCartesian,   ///< places in the plane that are no directions
    kBlendDirect,              ///< a parameter for each child
};

struct Blend1dDataConstant
{
    static const char* GetTypeString() { return "Blend1dDataConstant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_ChildThresholdArray, "m_ChildThresholdArray");
    }

    BlobArray<float> m_ChildThresholdArray; ///< ascending
};

struct MotionNeighborList
{
    static const char* GetTypeString() { return "MotionNeighborList"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_NeighborArray, "m_NeighborArray");
    }

    BlobArray<uint32_t> m_NeighborArray;
};

/// The places of the children in the plane, and for each pair of children the way between them. The pair of child i and
/// neighbour j of n children is at n * j + i.
struct Blend2dDataConstant
{
    static const char* GetTypeString() { return "Blend2dDataConstant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_ChildPositionArray, "m_ChildPositionArray");
        transfer.Transfer(m_ChildMagnitudeArray, "m_ChildMagnitudeArray");
        transfer.Transfer(m_ChildPairVectorArray, "m_ChildPairVectorArray");
        transfer.Transfer(m_ChildPairAvgMagInvArray, "m_ChildPairAvgMagInvArray");
        transfer.Transfer(m_ChildNeighborListArray, "m_ChildNeighborListArray");
    }

    BlobArray<Vector2f> m_ChildPositionArray;
    BlobArray<float> m_ChildMagnitudeArray; ///< how far from the middle
    BlobArray<Vector2f> m_ChildPairVectorArray;
    BlobArray<float> m_ChildPairAvgMagInvArray;
    BlobArray<MotionNeighborList> m_ChildNeighborListArray;
};

struct BlendDirectDataConstant
{
    static const char* GetTypeString() { return "BlendDirectDataConstant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_ChildBlendEventIDArray, "m_ChildBlendEventIDArray");
        transfer.Transfer(m_NormalizedBlendValues, "m_NormalizedBlendValues");
        transfer.Align();
    }

    BlobArray<uint32_t> m_ChildBlendEventIDArray; ///< may be empty: then nothing plays
    bool m_NormalizedBlendValues = false;         ///< the children's weights add up to 1 at most
    BlobArray<int32_t> m_ChildParameters;         ///< not stored: see PrepareController
};

/// A clip, or other nodes that are blended.
struct BlendTreeNodeConstant
{
    static const char* GetTypeString() { return "BlendTreeNodeConstant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    bool IsLeaf() const { return m_ClipID != kNoClip; }

    uint32_t m_BlendType = kBlend1D;
    uint32_t m_BlendEventID = kNoParameterID;
    uint32_t m_BlendEventYID = kNoParameterID;
    BlobArray<uint32_t> m_ChildIndices; ///< always greater than the node's own
    // Fields that the node's type doesn't use are empty, or null.
    OffsetPtr<Blend1dDataConstant> m_Blend1dData;
    OffsetPtr<Blend2dDataConstant> m_Blend2dData;
    OffsetPtr<BlendDirectDataConstant> m_BlendDirectData;
    uint32_t m_ClipID = kNoClip; ///< the place in the controller's list. There may be no clip there
    float m_Duration = 0;        ///< the speed is divided by it
    float m_CycleOffset = 0;
    bool m_Mirror = false;

    // Not stored: see PrepareController.
    int32_t m_BlendParameter = kNoParameter;
    int32_t m_BlendParameterY = kNoParameter;
};

/// The motion of a state: node 0 is the root.
struct BlendTreeConstant
{
    static const char* GetTypeString() { return "BlendTreeConstant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_NodeArray, "m_NodeArray");
    }

    BlobArray<OffsetPtr<BlendTreeNodeConstant>> m_NodeArray;
};

template <class TransferFunction>
void BlendTreeNodeConstant::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    transfer.Transfer(m_BlendType, "m_BlendType");
    transfer.Transfer(m_BlendEventID, "m_BlendEventID");
    transfer.Transfer(m_BlendEventYID, "m_BlendEventYID");
    transfer.Transfer(m_ChildIndices, "m_ChildIndices");
    transfer.Transfer(m_Blend1dData, "m_Blend1dData");
    transfer.Transfer(m_Blend2dData, "m_Blend2dData");
    transfer.Transfer(m_BlendDirectData, "m_BlendDirectData");
    transfer.Transfer(m_ClipID, "m_ClipID");
    transfer.Transfer(m_Duration, "m_Duration");
    transfer.Transfer(m_CycleOffset, "m_CycleOffset");
    transfer.Transfer(m_Mirror, "m_Mirror");
    transfer.Align();
    if (transfer.IsVersionSmallerOrEqual(1)) // the thresholds lay in the node itself
    {
        if (!m_Blend1dData)
            m_Blend1dData = GetRuntimeAllocator(transfer).template New<Blend1dDataConstant>();
        transfer.Transfer(m_Blend1dData->m_ChildThresholdArray, "m_ChildThresholdArray");
    }
}
