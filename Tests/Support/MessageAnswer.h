#pragma once

#include "Runtime/BaseClasses/MessageHandler.h"

#include <functional>
#include <initializer_list>
#include <utility>

/// What a script does as soon as it hears of something:
///
///     MessageAnswer::s_Next = [&] { canvas.SetEnabled(false); }; // at the next message, once
struct MessageAnswer
{
    /// Registers a class whose objects are to hear these messages, when it is initialised.
    static void Register(const NativeTypeRecord& listener, std::initializer_list<const MessageIdentifier*> messages)
    {
        for (const MessageIdentifier* message : messages)
            GetMessageHandler().RegisterMessageCallback(listener, *message,
                                                        [](Object*, int32_t messageID, MessageArgument&)
                                                        {
                                                            if (s_Awaited && s_Awaited->GetID() != messageID)
                                                                return;
                                                            if (const auto answer = std::exchange(s_Next, nullptr))
                                                                answer();
                                                        });
    }

    static inline std::function<void()> s_Next;
    static inline const MessageIdentifier* s_Awaited = nullptr; ///< the only message that is answered; null: any
};
