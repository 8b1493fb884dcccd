#include "Runtime/Logging/LogStringOnce.h"

#include "Runtime/Core/HashSet.h"
#include "Runtime/Core/LazyStaticObject.h"

namespace
{
struct LoggedMessage
{
    core::string message;
    uint32_t mode;
    int32_t instanceID;

    bool operator==(const LoggedMessage& other) const
    {
        return instanceID == other.instanceID && mode == other.mode && message == other.message;
    }
};

struct HashLoggedMessage
{
    uint32_t operator()(const LoggedMessage& key) const
    {
        return core::hash<core::string>()(key.message) ^ core::HashInteger(key.mode) ^
               core::HashInteger(~key.instanceID);
    }
};

struct LoggedMessages
{
    explicit LoggedMessages(MemLabelId label) : set(label) {}

    SimpleLock lock;
    core::hash_set<LoggedMessage, HashLoggedMessage> set;
};

LazyStaticObject<LoggedMessages> s_Messages(kMemUtility, "Log System", "LogMessages");

bool IsFirst(const core::string& message, uint32_t mode, int32_t instanceID)
{
    // Without the set, before the engine starts and after it stops, every message appears.
    if (!s_Messages.IsCreated())
        return true;
    SimpleLock::AutoLock lock(s_Messages->lock);
    if (s_Messages->set.contains({core::string::external(message.c_str()), mode, instanceID}))
        return false;
    s_Messages->set.insert({core::string(core::string_ref(message)), mode, instanceID});
    return true;
}
} // namespace

void LogStringOnce(const core::string& message, uint32_t mode, int32_t instanceID)
{
    if (!IsFirst(message, mode, instanceID))
        return;
    LogEntry entry;
    entry.message = message.c_str();
    entry.mode = mode;
    entry.instanceID = instanceID;
    SubmitLogEntry(entry);
}

void ClearLogStringOnceSet()
{
    if (!s_Messages.IsCreated())
        return;
    SimpleLock::AutoLock lock(s_Messages->lock);
    s_Messages->set.clear();
}
