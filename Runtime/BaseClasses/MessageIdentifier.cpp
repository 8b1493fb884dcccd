#include "Runtime/BaseClasses/MessageIdentifier.h"

#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

namespace
{
MessageIdentifier* s_Newest;
}

MessageIdentifier::MessageIdentifier(const char* name, uint32_t options, const char* parameterTypeName,
                                     const char* scriptParameterClassName)
    : m_Name(name)
    , m_ScriptParameterClassName(scriptParameterClassName)
    , m_ParameterTypeName(parameterTypeName)
    , m_Options(options)
    , m_Next(s_Newest)
{
    s_Newest = this;
}

MessageIdentifier::~MessageIdentifier()
{
    MessageIdentifier** link = &s_Newest;
    while (*link != this)
        link = &(*link)->m_Next;
    *link = m_Next;
}

void MessageIdentifier::ReportConflict(const MessageIdentifier& other) const
{
    using core::string_ref;
    if (string_ref(m_ParameterTypeName) != other.m_ParameterTypeName ||
        string_ref(m_ScriptParameterClassName) != other.m_ScriptParameterClassName)
        LogError(
            "There are conflicting definitions of the message: %s. The parameter of one message has to be the same "
            "across all definitions of that message.",
            m_Name);
    if (m_Options != other.m_Options)
        LogError("There are conflicting options of the message: %s", m_Name);
}

dynamic_array<MessageIdentifier*> MessageIdentifier::RegisterAllMessages()
{
    dynamic_array<MessageIdentifier*> messages;
    core::hash_map<const char*, MessageIdentifier*> byName;
    for (MessageIdentifier* message = s_Newest; message; message = message->m_Next)
    {
        const auto [known, isNew] = byName.insert(message->m_Name, message);
        if (!isNew)
            message->ReportConflict(*known->second);
        message->m_ParameterType =
            message->m_ParameterTypeName ? TypeRegistry::FindTypeByName(message->m_ParameterTypeName) : nullptr;
        messages.push_back(message);
    }

    std::sort(messages.begin(), messages.end(),
              [](const MessageIdentifier* a, const MessageIdentifier* b)
              {
                  const bool aIsInMask = a->HasOption(kMessageInImplementedMask);
                  if (aIsInMask != b->HasOption(kMessageInImplementedMask))
                      return aIsInMask;
                  return strcmp(a->m_Name, b->m_Name) < 0;
              });
    for (size_t i = 0; i < messages.size(); ++i)
        messages[i]->m_ID = int32_t(i);
    return messages;
}
