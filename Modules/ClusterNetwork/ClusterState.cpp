/*
 * Turns chosen parts of the game's state into bytes and back. Writing and reading share
 * TransferState, so the order of its steps is the format. ReadClusterState keeps a copy of the
 * present state, which it needs both as a measure for the padding and to undo a failed reading.
 */
#include "Modules/ClusterNetwork/ClusterState.h"

#include "Modules/ClusterInput/ClusterInputManager.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Math/XorshiftRandom.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Serialize/MemoryCacheReader.h"
#include "Runtime/Serialize/MemoryCacheWriter.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"

// Nothing here marks where a part begins, and a manager that is absent is left out silently.
// Writer and reader must therefore agree on the parts and on the managers they have.
template <class TransferFunction>
static void TransferState(TransferFunction& transfer, uint32_t parts)
{
    if (parts & kClusterRandomNumbers)
    {
        XorshiftRandom& random = GetGlobalRandom();
        for (uint32_t* word : {&random.x, &random.y, &random.z, &random.w})
            transfer.Transfer(*word, "word");
    }
    if (InputManager* const input = GetInputManagerPtr(); input && parts & kClusterInputManagerState)
        input->TransferSnapshot(transfer);
    if (parts & kClusterTime)
        GetTimeManager().TransferRuntimeState(transfer);
    if (ClusterInputManager* const inputs = GetClusterInputManagerPtr(); inputs && parts & kClusterInputValues)
        inputs->TransferClusterState(transfer);
}

void WriteClusterState(uint32_t parts, dynamic_array<uint8_t>& bytes)
{
    MemoryCacheWriter sink(bytes);
    StreamedBinaryWrite transfer(0);
    transfer.GetWriter().InitWrite(sink);
    TransferState(transfer, parts);
    transfer.GetWriter().CompleteWriting();
}

/// Returns where it has ended.
static uint64_t Read(uint32_t parts, const dynamic_array<uint8_t>& bytes)
{
    MemoryCacheReader source(bytes.data(), bytes.size());
    StreamedBinaryRead transfer(0);
    transfer.GetReader().InitRead(source, 0, bytes.size());
    TransferState(transfer, parts);
    return transfer.GetReader().End();
}

bool ReadClusterState(uint32_t parts, std::span<const uint8_t> bytes)
{
    dynamic_array<uint8_t> former(kMemTempAlloc);
    WriteClusterState(parts, former);
    // Zeros follow a state that is too short: else the reader would complain of a damaged file.
    dynamic_array<uint8_t> given(bytes.data(), bytes.data() + bytes.size(), kMemTempAlloc);
    // If a state of 100 bytes arrives with 99, the reader gets 199 and ends at 100. That is beyond
    // the 99 given, so the state is refused.
    given.resize(bytes.size() + former.size());
    if (Read(parts, given) <= bytes.size())
        return true;
    // By now the short state has overwritten the live one, so the copy is read back.
    Read(parts, former);
    return false;
}
