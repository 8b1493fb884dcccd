/*
 * Maps a class and a message to the function that handles it. Initialize makes one row per class
 * with one entry per message, the registration functions fill in what classes handle themselves,
 * and ResolveCallbacks passes the rest down from base to derived and works out the support bits.
 * The order matters: Initialize empties the rows, and a callback registered after ResolveCallbacks
 * would not reach the derived classes. InvokeMessage then needs no walk up the class tree.
 */
#include "Runtime/BaseClasses/MessageHandler.h"

#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Threads/CurrentThread.h"

namespace
{
LazyStaticObject<MessageHandler> s_MessageHandler(kMemPermanent, "Managers", "MessageHandler");
}

MessageHandler& GetMessageHandler()
{
    return s_MessageHandler.Get();
}

void MessageHandler::Initialize()
{
    m_Messages = MessageIdentifier::RegisterAllMessages();
    m_ImplementedMaskMessageCount = 0;
    for (const MessageIdentifier* message : m_Messages)
        m_ImplementedMaskMessageCount += message->HasOption(kMessageInImplementedMask);

    m_Rows.clear();
    m_Rows.resize(Object::GetClassType().descendantCount);
    for (Row& row : m_Rows)
        row.entries.resize(m_Messages.size());
    m_Support.Resize(m_Messages.size() * m_Rows.size());
}

void MessageHandler::Cleanup()
{
    // The rows keep their callbacks until the next Initialize; only the support bits go.
    m_Support.SetAll(false);
}

void MessageHandler::RegisterMessageCallback(const NativeTypeRecord& type, const MessageIdentifier& message,
                                             Callback callback, const NativeTypeRecord* parameterType)
{
    m_Rows[type.runtimeTypeIndex].entries[message.GetID()] = {callback, parameterType};
}

void MessageHandler::RegisterScriptMessageCallbacks(const NativeTypeRecord& type, Callback dispatch, Query query)
{
    m_Rows[type.runtimeTypeIndex].scriptDispatch = dispatch;
    m_Rows[type.runtimeTypeIndex].scriptQuery = query;
}

void MessageHandler::ResolveCallbacks()
{
    const std::span<const NativeTypeRecord* const> types = TypeRegistry::GetRuntimeTypes();
    for (uint32_t index = 1; index < m_Rows.size(); ++index)
    {
        // A base comes before its descendants, so that its row is complete by now.
        const Row& base = m_Rows[types[index]->base->runtimeTypeIndex];
        Row& row = m_Rows[index];
        // The parameter type travels with the callback, so that IsSupported can check inherited
        // ones too.
        for (size_t i = 0; i < row.entries.size(); ++i)
            if (!row.entries[i].callback)
                row.entries[i] = base.entries[i];
        // Dispatcher and query are taken together, so that WillAnswerMessage asks the query that
        // belongs to the dispatcher.
        if (!row.scriptDispatch)
        {
            row.scriptDispatch = base.scriptDispatch;
            row.scriptQuery = base.scriptQuery;
        }
    }
    // Each message has a run of bits, one for each class: with 500 classes, message 3 and class 7
    // have bit 3 * 500 + 7 = 1507.
    for (const MessageIdentifier* message : m_Messages)
        for (uint32_t index = 0; index < m_Rows.size(); ++index)
            m_Support.Set(message->GetID() * m_Rows.size() + index, IsSupported(index, *message));
}

bool MessageHandler::IsSupported(uint32_t runtimeTypeIndex, const MessageIdentifier& message) const
{
    const Row& row = m_Rows[runtimeTypeIndex];
    const Entry& entry = row.entries[message.GetID()];
    if (!entry.callback)
        return row.scriptDispatch && message.HasOption(kMessageToScripts);

    const NativeTypeRecord* const expected = message.GetParameterType();
    // A callback registered without a parameter type is accepted for any message; one with a
    // different type is logged and counts as unsupported.
    if (!entry.parameterType || entry.parameterType == expected)
        return true;
    LogError("The message: %s in the class with type index: %u uses a parameter type that is different from the "
             "message's parameter type: %s != %s.",
             message.GetName(), runtimeTypeIndex, entry.parameterType->className,
             expected ? expected->className : "null");
    return false;
}

void MessageHandler::InvokeMessage(Object* receiver, int32_t messageID, MessageArgument& argument) const
{
    AssertMainThread();
    const Row& row = m_Rows[receiver->GetRuntimeTypeIndex()];
    // A native callback takes precedence over the script dispatcher. One of the two must exist,
    // since the call is made without a check.
    const Callback callback = row.entries[messageID].callback;
    (callback ? callback : row.scriptDispatch)(receiver, messageID, argument);
}

bool MessageHandler::WillAnswerMessage(Object* receiver, const MessageIdentifier& message) const
{
    const Row& row = m_Rows[receiver->GetRuntimeTypeIndex()];
    if (row.entries[message.GetID()].callback)
        return true;
    // The support bits speak for a whole class; here the query is asked about this one object.
    MessageArgument none;
    return row.scriptDispatch && message.HasOption(kMessageToScripts) &&
           row.scriptQuery(receiver, message.GetID(), none);
}
