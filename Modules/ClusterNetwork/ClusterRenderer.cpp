#include "Modules/ClusterNetwork/ClusterRenderer.h"

#include "Host/Exit.h"
#include "Modules/ClusterNetwork/ClusterState.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <algorithm>

// --- ClusterMasterNode ---

void ClusterMasterNode::Start()
{
    m_ConnectedCount = m_Socket.AcceptSlaves(m_ExpectedCount);
    if (!m_Socket.SendMessage(ClusterMessageType::Start))
        LogError("[CR]: Failed to send start message.");
    m_Socket.WaitForAcks(timeout);
    m_IsStarted = true;
}

void ClusterMasterNode::Synchronize()
{
    constexpr uint32_t kFramesBetweenReports = 60;
    const double now = GetTimeSinceStartup();
    if (m_Statistics.frameCount != 0)
        m_Statistics.elapsed += now - m_Statistics.lastFrame;
    m_Statistics.lastFrame = now;
    if (!m_IsStarted)
        Start();

    dynamic_array<uint8_t> state(kMemTempAlloc);
    WriteClusterState(kClusterFrame, state);
    const double begin = GetTimeSinceStartup();
    m_Socket.NextSequence();
    if (!m_Socket.SendMessage(ClusterMessageType::Data, state.data(), state.size()))
        LogError("[CR]: Failed to publish.");
    const double sent = GetTimeSinceStartup();
    m_Socket.WaitForAcks(timeout);

    m_Statistics.byteCount += state.size();
    m_Statistics.publishing += sent - begin;
    m_Statistics.waiting += GetTimeSinceStartup() - sent;
    if (++m_Statistics.frameCount < kFramesBetweenReports)
        return;
    m_Statistics.Print();
    m_Statistics = {};
}

void ClusterMasterNode::Statistics::Print() const
{
    const double kilobytes = double(byteCount) / 1024;
    const double publishMicroseconds = publishing * 1e6 / frameCount, waitMicroseconds = waiting * 1e6 / frameCount;
    PrintfConsole("[CR]: elapsed:%f secs\n", GetTimeSinceStartup());
    PrintfConsole("[CR]: frame:%d\n", int(GetTimeManager().GetFrameCount()));
    PrintfConsole("[CR]: totalBytesSent:%fKB avgBytesPerFrame:%fKB\n", kilobytes, kilobytes / frameCount);
    PrintfConsole("[CR]: avgPublishTime:%fus %fms\n", publishMicroseconds, publishMicroseconds / 1000);
    PrintfConsole("[CR]: avgAckTime:%fus %fms\n", waitMicroseconds, waitMicroseconds / 1000);
    PrintfConsole("[CR]: fps:%f\n", frameCount / elapsed);
}

// --- ClusterSlaveNode ---

void ClusterSlaveNode::SendAck()
{
    if (!m_Socket.SendAck())
        LogError("[CR]: Failed to send Ack message.");
}

bool ClusterSlaveNode::Start()
{
    m_IsStarted = m_Socket.Subscribe() && m_Socket.WaitForStart();
    if (m_IsStarted)
        SendAck();
    return m_IsStarted;
}

void ClusterSlaveNode::Synchronize()
{
    if (!m_IsStarted && !Start())
        return;
    dynamic_array<uint8_t> state(kMemTempAlloc);
    m_Socket.WaitForData(state);
    SendAck(); // first, so that the master may go on
    if (!ReadClusterState(kClusterFrame, state))
        LogError("[CR]: The master's state is shorter than ours. Is it the same game?");
}

// --- ClusterRendererModule ---

/// A number, the address and a time-out, of which the last may be missing.
static dynamic_array<core::string> GetNodeOptions(const char* option, const char* complaint)
{
    constexpr const char* kDefaultTimeout = "10000";
    dynamic_array<core::string> values = GetCommandLineArgumentValues(option);
    if (values.size() < 2)
    {
        LogWarning("%s", complaint);
        Host::Exit(1);
    }
    if (values.size() == 2)
        values.push_back(core::string(kDefaultTimeout));
    return values;
}

static void ReadClusterFlags()
{
    const bool isDebugging = HasCommandLineArgument("clusterdebug");
    const bool isRaw = HasCommandLineArgument("socketraw"), isEngines = HasCommandLineArgument("socketquarn");
    if (isDebugging)
        PrintfConsole("[CR]: Cluster Debug Logging\n");
    // Both kinds of sockets have become one.
    if (isRaw)
        PrintfConsole("[CR]: Cluster Socket Type: Raw\n");
    if (isEngines)
        PrintfConsole("[CR]: Cluster Socket Type: Quarn\n");
    PrintfConsole("[CR]: Cluster Flags: 0x%X\n", isDebugging | isRaw << 1 | isEngines << 2);
    SetClusterDebugLogging(isDebugging);
}

ClusterRendererModule::ClusterRendererModule()
{
    const bool isMaster = HasCommandLineArgument("server");
    if (!isMaster && !HasCommandLineArgument("client"))
        return;
    const dynamic_array<core::string> values =
        isMaster ? GetNodeOptions("server", "-server option returns at least 2 parameters : <slave_count> "
                                            "<server_ip:server_port>")
                 : GetNodeOptions("client", "-client option returns at least 2 parameters : <slave_index> "
                                            "<server_ip:server_port>");
    const int32_t number = atoi(values[0].c_str()), timeout = atoi(values[2].c_str());
    ReadClusterFlags();
    if (isMaster)
        m_Node = std::make_unique<ClusterMasterNode>(number, values[1], timeout);
    else
        m_Node = std::make_unique<ClusterSlaveNode>(number, values[1], timeout);
    PrintfConsole("[CR]: Cluster Renderer Log : ARG list\n");
    PrintCommandLineArguments();
    GetPlayerSettings().runInBackground = true; // the others wait for it
}

void ClusterRendererModule::SetNodeIndex(int32_t index)
{
    if (m_Node)
        m_Node->index = index;
}

void ClusterRendererModule::Synchronize()
{
    if (m_Node)
        m_Node->Synchronize();
}
