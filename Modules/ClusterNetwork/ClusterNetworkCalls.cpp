#include "Modules/ClusterNetwork/ClusterRenderer.h"
#include "Modules/ClusterNetwork/ClusterState.h"
#include "Runtime/Export/InternalCalls.h"

#include <cstring>

#define NETWORK "QuarnEngine.ClusterNetwork::"
#define SERIALIZATION "QuarnEngine.ClusterSerialization::"

static ClusterRendererModule* GetRenderer()
{
    return static_cast<ClusterRendererModule*>(GetClusterRendererInterface());
}

static constexpr uint32_t kStateTag = 22; // stands before the state

/// Returns how many bytes that takes, 4 more than are written. A negative number says how many are missing in the
/// buffer.
template <ClusterStatePart kPart>
static int32_t SaveState(uint8_t* buffer, int32_t size)
{
    dynamic_array<uint8_t> state(kMemTempAlloc);
    WriteClusterState(kPart, state);
    const int32_t needed = int32_t(state.size() + 2 * sizeof(kStateTag));
    if (needed > size)
        return size - needed;
    memcpy(buffer, &kStateTag, sizeof(kStateTag));
    memcpy(buffer + sizeof(kStateTag), state.data(), state.size());
    return needed;
}

template <ClusterStatePart kPart>
static bool RestoreState(const uint8_t* buffer, int32_t size)
{
    return size >= int32_t(sizeof(kStateTag)) && memcmp(buffer, &kStateTag, sizeof(kStateTag)) == 0 &&
           ReadClusterState(kPart, {buffer + sizeof(kStateTag), size - sizeof(kStateTag)});
}

void BindClusterNetwork()
{
    BindInternalCall(NETWORK "get_isMasterOfCluster",
                     [] { return GetRenderer() && GetRenderer()->IsMasterOfCluster(); });
    BindInternalCall(NETWORK "get_isDisconnected", [] { return !GetRenderer() || GetRenderer()->IsDisconnected(); });
    BindInternalCall(NETWORK "get_nodeIndex", [] { return GetRenderer() ? GetRenderer()->GetNodeIndex() : -1; });
    BindInternalCall(NETWORK "set_nodeIndex",
                     [](int32_t index)
                     {
                         if (GetRenderer())
                             GetRenderer()->SetNodeIndex(index);
                     });

    BindInternalCall<&SaveState<kClusterTime>>(SERIALIZATION "SaveTimeManagerStateInternal");
    BindInternalCall<&RestoreState<kClusterTime>>(SERIALIZATION "RestoreTimeManagerStateInternal");
    BindInternalCall<&SaveState<kClusterInputManagerState>>(SERIALIZATION "SaveInputManagerStateInternal");
    BindInternalCall<&RestoreState<kClusterInputManagerState>>(SERIALIZATION "RestoreInputManagerStateInternal");
    BindInternalCall<&SaveState<kClusterInputValues>>(SERIALIZATION "SaveClusterInputStateInternal");
    BindInternalCall<&RestoreState<kClusterInputValues>>(SERIALIZATION "RestoreClusterInputStateInternal");
}
