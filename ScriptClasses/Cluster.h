/*
 * Static calls into the engine for a cluster of players: they ask which node this is, share named
 * inputs, and save or restore manager states as bytes. No C++ state is kept here; each method
 * becomes a CallEngine whose target is a string fixed at compile time. An input is found by its
 * name, so a setter and a getter of ClusterInput meet only when they use the same one. The structs
 * are mere scopes and need no instance.
 */
#pragma once

#include "Host/ScriptingRuntime/CallEngine.h"
#include "ScriptClasses/QuarnEngine.h"

/// Several players that show one picture together:
///
///     if (ClusterNetwork::IsMasterOfCluster())
///         ClusterInput::SetAxis("Speed", speed); // the others have it in the next frame
///     Move(ClusterInput::GetAxis("Speed"));
namespace QuarnEngine
{

// Adjacent literals join, so CALL "get_nodeIndex" becomes
// "QuarnEngine.ClusterNetwork::get_nodeIndex". The macro has to be undefined before the next
// struct gives it another prefix.
#define CALL "QuarnEngine.ClusterNetwork::"
struct ClusterNetwork
{
    static bool IsMasterOfCluster() { return CallEngine<CALL "get_isMasterOfCluster", bool>(); }
    static bool IsDisconnected() { return CallEngine<CALL "get_isDisconnected", bool>(); }
    static int32_t GetNodeIndex() { return CallEngine<CALL "get_nodeIndex", int32_t>(); }
    static void SetNodeIndex(int32_t index) { CallEngine<CALL "set_nodeIndex">(index); }
};
#undef CALL

// Goes to the engine as a number counted from 0, Button 0 to CustomProvidedInput 3, so reordering
// the entries would change what AddInput asks for.
enum class ClusterInputType : int32_t
{
    Button,
    Axis,
    Tracker,
    CustomProvidedInput
};

/// The values that tracking hardware and scripts give to all players alike.
#define CALL "QuarnEngine.ClusterInput::"
struct ClusterInput
{
    static float GetAxis(std::string_view name) { return CallEngine<CALL "GetAxis", float>(name); }
    static bool GetButton(std::string_view name) { return CallEngine<CALL "GetButton", bool>(name); }
    // A position is a struct, and the engine's entry for it ends in _Injected; the float and bool
    // getters above use the plain name.
    static Vector3 GetTrackerPosition(std::string_view name)
    {
        return CallEngine<CALL "GetTrackerPosition_Injected", Vector3>(name);
    }
    static Quaternion GetTrackerRotation(std::string_view name)
    {
        return CallEngine<CALL "GetTrackerRotation_Injected", Quaternion>(name);
    }

    // These are for inputs whose values come from scripts.
    static void SetAxis(std::string_view name, float value) { CallEngine<CALL "SetAxis">(name, value); }
    static void SetButton(std::string_view name, bool isDown) { CallEngine<CALL "SetButton">(name, isDown); }
    static void SetTrackerPosition(std::string_view name, const Vector3& position)
    {
        CallEngine<CALL "SetTrackerPosition_Injected">(name, position);
    }
    static void SetTrackerRotation(std::string_view name, const Quaternion& rotation)
    {
        CallEngine<CALL "SetTrackerRotation_Injected">(name, rotation);
    }

    // The first three arguments are all strings, so swapping device and server still compiles. The
    // engine's answer is returned as it is.
    static bool AddInput(std::string_view name, std::string_view device, std::string_view server, int32_t index,
                         ClusterInputType type)
    {
        return CallEngine<CALL "AddInput", bool>(name, device, server, index, type);
    }
    static bool EditInput(std::string_view name, std::string_view device, std::string_view server, int32_t index,
                          ClusterInputType type)
    {
        return CallEngine<CALL "EditInput", bool>(name, device, server, index, type);
    }
    static bool CheckConnectionToServer(std::string_view name)
    {
        return CallEngine<CALL "CheckConnectionToServer", bool>(name);
    }
};
#undef CALL

/// Stores what games share that keep their players alike by themselves.
struct ClusterSerialization
{
#define CALL "QuarnEngine.ClusterSerialization::"
// STATE(TimeManagerState) makes SaveTimeManagerState and RestoreTimeManagerState, which call
// "QuarnEngine.ClusterSerialization::SaveTimeManagerStateInternal" and its Restore twin. CALL is
// expanded where STATE is used, so it must stay defined until the last use.
#define STATE(name)                                                                                                    \
    /** The bytes that it takes. Less than 0: how many are missing. */                                                 \
    static int32_t Save##name(void* buffer, int32_t size)                                                              \
    {                                                                                                                  \
        return CallEngine<CALL "Save" #name "Internal", int32_t>(buffer, size);                                        \
    }                                                                                                                  \
    static bool Restore##name(void* buffer, int32_t size)                                                              \
    {                                                                                                                  \
        return CallEngine<CALL "Restore" #name "Internal", bool>(buffer, size);                                        \
    }
    STATE(TimeManagerState)
    STATE(InputManagerState)
    STATE(ClusterInputState)
#undef STATE
#undef CALL
};

} // namespace QuarnEngine
