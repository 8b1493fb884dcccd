/*
 * Frames messages on TCP streams and checks that the master and its slaves stay on the same step.
 * On the master, AcceptSlaves fills the list in order of arrival, SendMessage numbers each slave
 * by its place there, and WaitForAcks compares the answers with that number and the current
 * sequence, which moves on when the caller calls NextSequence. On a slave, Subscribe must succeed
 * before the other calls use the connection; WaitForStart then stores the number that later Acks
 * carry, and SendAck advances the sequence itself. A bad address or a failed start is logged and
 * returned, while a fault in the running exchange ends the process.
 */
#include "Modules/ClusterNetwork/ClusterSocket.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Threads/Thread.h"

#include <cstdlib>
#include <cstring>
#include <netinet/in.h>
#include <unistd.h>

static bool s_IsDebugLogging;

void SetClusterDebugLogging(bool isOn)
{
    s_IsDebugLogging = isOn;
}

// The arguments are evaluated only while logging is on, so Describe builds no string for a message
// that nobody prints.
#define DEBUG_LOG(...) (s_IsDebugLogging ? PrintfConsole(__VA_ARGS__) : void())

void EndClusterGame(const char* format, ...)
{
    // A longer text is cut to 255 characters and the final zero.
    char message[256];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(message, sizeof(message), format, arguments);
    va_end(arguments);
    // The text goes through "%s" because it is formatted already: a percent sign in it must not be
    // read as a format again.
    LogError("%s", message);
    _exit(EXIT_FAILURE); // other threads are at work
}

std::optional<ClusterAddress> ParseClusterAddress(core::string_ref text)
{
    constexpr char kAllowed[] = "1234567890*.";
    constexpr size_t kLongest = 15;
    // The last colon separates the port. With "1:2:3" the address would be "1:2", which the check
    // below refuses because a colon is not allowed in it.
    const size_t colon = text.rfind(':');
    if (colon == text.npos)
    {
        LogError("[CR]: Invalid IP format");
        return std::nullopt;
    }
    const core::string_ref address = text.substr(0, colon), port = text.substr(colon + 1, kLongest);
    if (address.size() > kLongest || address.find_first_not_of(kAllowed) != address.npos ||
        port.find_first_not_of(kAllowed) != port.npos)
    {
        LogError("[CR]: Invalid IP or Port");
        return std::nullopt;
    }
    return ClusterAddress{core::string(address), uint16_t(atoi(core::string(port).c_str()))};
}

// --- Messages ---

static core::string Describe(const ClusterMessageHeader& header)
{
    constexpr const char* kNames[] = {"Invalid", "Start", "Ack", "Data"};
    // The type may be any byte that came over the network, so it is compared with the length of
    // the table before it is used as an index.
    const auto type = size_t(header.type);
    return core::Format("Header To:%d Type:%d '%s' Seq:%d Size:%d DataByte:0x%X", header.destination, int(type),
                        type < std::size(kNames) ? kNames[type] : "UNKNOWN", header.sequence, header.size,
                        header.dataByte);
}

bool ClusterConnection::Send(ClusterMessageHeader header, const void* payload)
{
    header.dataByte = header.type == ClusterMessageType::Start ? 'S'
                      : header.type == ClusterMessageType::Ack ? 'A'
                                                               : 'D';
    // The header goes out as it lies in memory, so both ends need the same layout and byte order.
    // The payload follows only when the header got through; for a message without one, the size is
    // 0 and the pointer may be null.
    const bool isSent = m_Stream.SendAll(&header, sizeof(header)) && m_Stream.SendAll(payload, header.size);
    if (isSent)
        DEBUG_LOG("[CR]: Sent Message %s\n", Describe(header).c_str());
    return isSent;
}

bool ClusterConnection::Receive(ClusterMessageHeader& header, dynamic_array<uint8_t>& payload)
{
    if (!m_Stream.RecvAll(&header, sizeof(header)))
        return false;
    // The header says how many bytes belong to this message. Exactly that many must be taken from
    // the stream, or the next call would begin in the middle of a payload.
    payload.resize_uninitialized(header.size);
    if (!m_Stream.RecvAll(payload.data(), header.size))
        return false;
    DEBUG_LOG("[CR]: Read Message %s\n", Describe(header).c_str());
    return true;
}

// --- MasterSocket ---

MasterSocket::MasterSocket(core::string_ref address)
{
    // A malformed address leaves m_Listener null: GetPort then gives -1 and AcceptSlaves skips its
    // loop. A failed bind, in contrast, ends the game.
    const std::optional<ClusterAddress> parsed = ParseClusterAddress(address);
    if (!parsed)
        return;
    m_Listener = std::make_unique<ServerSocket>(AF_INET, SOCK_STREAM, IPPROTO_TCP);
    if (m_Listener->StartListening(parsed->ipv4.c_str(), parsed->port, true) == ServerSocket::kListening)
        return;
    PrintfConsole("[CR] Socket: %s, error: %s(%d)\n", "bind failed", strerror(errno), errno);
    EndClusterGame("[CR]: MasterSocket Bind failed");
}

int32_t MasterSocket::AcceptSlaves(int32_t expectedCount)
{
    // This bounds the failures: 60000 of them with a pause of a millisecond each take about a
    // minute.
    constexpr int32_t kAttempts = 60000;
    const auto getCount = [this] { return int32_t(m_Slaves.size()); };
    for (int32_t attempt = 0; m_Listener && attempt < kAttempts && getCount() < expectedCount; ++attempt)
    {
        DEBUG_LOG("[CR]: Master Connected[%d] %d/%d\n", attempt, getCount(), expectedCount);
        const int descriptor = m_Listener->Accept(); // waits
        if (descriptor >= 0)
        {
            m_Slaves.push_back(std::make_unique<ClusterConnection>(descriptor));
            PrintfConsole("[CR]: Slave Connected %d/%d\n", getCount(), expectedCount);
            continue;
        }
        PrintfConsole("[CR] Socket: %s, error: %s(%d)\n", "accept failed", strerror(errno), errno);
        Thread::Sleep(0.001);
    }
    if (getCount() == expectedCount)
        PrintfConsole("[CR]: %d Slaves connected\n", expectedCount);
    else
        LogError("[CR]: Failed to connect all slaves. Connected %d out of %d", getCount(), expectedCount);
    // The first message has the sequence 1. WaitForStart sets the slave's count to the same value,
    // so that the answer to Start matches.
    m_Sequence = 1;
    return getCount();
}

bool MasterSocket::SendMessage(ClusterMessageType type, const void* payload, size_t size)
{
    // The size field has 16 bits. The cast below would turn 65536 into 0, and the slave would take
    // the payload for the next header.
    if (size > UINT16_MAX)
        EndClusterGame("[CR]: The state of a frame has %d bytes. No message has room for more than 65535.", int(size));
    bool areAllSent = true;
    for (size_t i = 0; i < m_Slaves.size(); ++i)
    {
        const bool isSent = m_Slaves[i]->Send(
            {.destination = uint8_t(i + 1), .type = type, .sequence = m_Sequence, .size = uint16_t(size)}, payload);
        DEBUG_LOG("[CR]: Master Sent %d %d %d %d\n", int(i), m_Sequence, int(size), !isSent);
        // No early exit: the remaining slaves still get the message after one has failed.
        areAllSent &= isSent;
    }
    return areAllSent;
}

// Reads the answers in the order of the slaves, so a late one holds up those behind it. With two
// slaves and 5000 milliseconds, a first answer after 6000 ends the game; answers after 1000 and
// 9000 pass, because the time is not checked after the last.
void MasterSocket::WaitForAcks(int32_t milliseconds)
{
    const double start = GetTimeSinceStartup();
    const auto getElapsed = [start] { return int32_t((GetTimeSinceStartup() - start) * 1000); };
    dynamic_array<uint8_t> payload(kMemTempAlloc);
    for (int slave = 0; slave < int(m_Slaves.size()); ++slave)
    {
        ClusterMessageHeader header;
        if (!m_Slaves[slave]->Receive(header, payload))
        {
            LogError("[CR]: Failed to read ack slave %d.", slave);
            EndClusterGame("Error reading");
        }
        if (header.destination != uint8_t(slave + 1))
            EndClusterGame("[CR]: Master Invalid destinationID value from Slave %d Expected:%d Got:%d", slave,
                           slave + 1, header.destination);
        // A different number means that the slave is a step ahead or behind. Both counts are
        // single bytes and wrap alike.
        if (header.sequence != m_Sequence)
            EndClusterGame("[CR]: Master Invalid sequence value from Slave %d Expected:%d Got:%d", slave, m_Sequence,
                           header.sequence);
        if (header.type != ClusterMessageType::Ack)
        {
            LogError("[CR]: Received unexpected message %d", int(header.type));
            EndClusterGame("Bad Message");
        }
        DEBUG_LOG("[CR]: %d %d Ack Message Received\n", slave, header.sequence);
        if (slave + 1 < int(m_Slaves.size()) && getElapsed() > milliseconds)
        {
            LogError("[CR]: Master timed out waiting for slave's acknowledgement. Waited : %d milliseconds and have %d "
                     "slaves",
                     getElapsed(), slave + 1);
            EndClusterGame("Timed Out");
        }
    }
    DEBUG_LOG("[CR]: seq:%d %d Slaves Ack Received\n", m_Sequence, int(m_Slaves.size()));
}

// --- SlaveSocket ---

bool SlaveSocket::Subscribe()
{
    // 600 pauses of 0.1 seconds make one minute, and connecting may take up to 0.1 seconds each
    // time, which adds up to another.
    constexpr int kAttempts = 600;
    constexpr double kPause = 0.1;
    PrintfConsole("[CR]: SlaveSocket Subscribe\n");
    const std::optional<ClusterAddress> address = ParseClusterAddress(m_MasterAddress);
    if (!address)
        return false;
    for (int attempt = 0; attempt < kAttempts; ++attempt)
    {
        PrintfConsole("[CR]: SlaveSocket Connect %d\n", attempt);
        const int descriptor = Socket::Connect(address->ipv4.c_str(), address->port, uint64_t(kPause * 1000), true);
        if (descriptor >= 0)
        {
            m_Master = std::make_unique<ClusterConnection>(descriptor);
            m_Sequence = m_ConnectionId = 0;
            PrintfConsole("[CR]: Connected to master\n");
            return true;
        }
        Thread::Sleep(kPause);
    }
    LogError("[CR]: Failed to connect to master");
    return false;
}

bool SlaveSocket::WaitForStart()
{
    ClusterMessageHeader header;
    dynamic_array<uint8_t> payload(kMemTempAlloc);
    // Set before the message is read, since the Ack for Start must already carry 1.
    m_Sequence = 1;
    if (!m_Master->Receive(header, payload))
        LogError("[CR]: Failed to listen to start.");
    else if (header.type != ClusterMessageType::Start)
        LogError("[CR]: Received unexpected message %d", int(header.type));
    else
    {
        m_ConnectionId = header.destination;
        PrintfConsole("[CR]: Start Message Received connectionID: %d\n", m_ConnectionId);
        return true;
    }
    return false;
}

void SlaveSocket::WaitForData(dynamic_array<uint8_t>& payload)
{
    ClusterMessageHeader header;
    if (!m_Master->Receive(header, payload))
    {
        LogError("[CR]: Failed to listen");
        EndClusterGame("Socket Error");
    }
    // On return, the payload holds the bytes that came with the message.
    if (header.type == ClusterMessageType::Data)
        return;
    LogError("[CR]: Received unexpected message %d", int(header.type));
    EndClusterGame("Bad Message");
}

bool SlaveSocket::SendAck()
{
    // The Ack carries the slave's own count, not one copied from the message just read. That is
    // how the master notices a slave that has left out a step.
    const bool isSent = m_Master->Send(
        {.destination = m_ConnectionId, .type = ClusterMessageType::Ack, .sequence = m_Sequence}, nullptr);
    DEBUG_LOG("[CR]: Slave Sent %d %d %d\n", m_Sequence, 0, !isSent);
    // The count moves even when sending fails; the caller learns of that from the result.
    ++m_Sequence;
    return isSent;
}
