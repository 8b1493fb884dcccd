/*
 * Checks which handler a message reaches, depending on the receiver's class, and how message IDs
 * and conflicting definitions are treated. The fixture registers handlers for a small class tree,
 * and ResolveCallbacks must follow before a message arrives. Receivers add a different amount for
 * each handler, so the sum in `heard` shows which ones ran.
 */
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>

namespace
{
struct Part : Object
{
    DECLARE_NATIVE_CLASS(Part, Object, 5201)
public:
    using Object::Object;

    void OnHit(float force) { heard += force; }
    void OnMoved() { ++heard; }

    float heard = 0;
};

struct Door : Part
{
    DECLARE_NATIVE_CLASS(Door, Part, 5202)
public:
    using Part::Part;

    void OnOpened(int32_t angle) { heard += float(angle) * 10; }
    void OnMovedDoor() { heard += 100; }
};

// Has no handlers of its own: it inherits those of Part, and the callback registered for scripts
// notes the message's ID here.
struct Script : Part
{
    DECLARE_NATIVE_CLASS(Script, Part, 5203)
public:
    using Part::Part;

    int32_t lastMessage = -1;
};

REGISTER_NATIVE_CLASS(Part, "Test")
REGISTER_NATIVE_CLASS(Door, "Test")
REGISTER_NATIVE_CLASS(Script, "Test")

MessageIdentifier kOnHit("OnHit", kMessageToScripts, "float");
MessageIdentifier kOnMoved("OnMoved");
MessageIdentifier kOnOpened("OnOpened", kMessageToScripts, "int");
MessageIdentifier kOnWatched("OnAWatched", kMessageToScripts | kMessageInImplementedMask);

struct MessageHandlerTest : testing::Test, ObjectSystem
{
    MessageHandler& handler = GetMessageHandler();

    MessageHandlerTest()
    {
        handler.Initialize();
        handler.Register<Part, &Part::OnHit>(kOnHit);
        handler.Register<Part, &Part::OnMoved>(kOnMoved);
        handler.Register<Door, &Door::OnOpened>(kOnOpened);
        // Door now has its own answer to a message that Part answers as well.
        handler.Register<Door, &Door::OnMovedDoor>(kOnMoved);
        // The first callback receives messages, the second says whether a script would answer one:
        // here only kOnOpened.
        handler.RegisterScriptMessageCallbacks(
            Script::GetClassType(),
            [](Object* receiver, int32_t messageID, MessageArgument&)
            { static_cast<Script*>(receiver)->lastMessage = messageID; },
            [](Object*, int32_t messageID, MessageArgument&) { return messageID == kOnOpened.GetID(); });
    }

    // Asks for support first, so a message that a class doesn't know, such as kOnOpened for Part,
    // is skipped.
    void Send(Object* receiver, const MessageIdentifier& message, MessageArgument argument)
    {
        if (handler.SupportsMessage(receiver->GetRuntimeTypeIndex(), message))
            handler.InvokeMessage(receiver, message.GetID(), argument);
    }
};
} // namespace

TEST_F(MessageHandlerTest, TheNearestClassAnswers)
{
    Part* part = MakeObject<Part>();
    Door* door = MakeObject<Door>();
    Script* script = MakeObject<Script>();
    Send(part, kOnMoved, {});
    EXPECT_EQ(part->heard, 0); // nobody answers before all are registered

    handler.ResolveCallbacks();
    for (Part* receiver : {part, static_cast<Part*>(door), static_cast<Part*>(script)})
    {
        Send(receiver, kOnHit, MessageArgument(0.5F));
        Send(receiver, kOnMoved, {});
        Send(receiver, kOnOpened, MessageArgument(9));
        Send(receiver, kOnWatched, {});
    }
    // 0.5 from OnHit and 1 from OnMoved.
    EXPECT_EQ(part->heard, 1.5F);
    // 0.5 from the inherited OnHit, 100 from OnMovedDoor and 9 * 10 from OnOpened. Part::OnMoved
    // doesn't run as well, or there would be 1 more.
    EXPECT_EQ(door->heard, 190.5F);
    EXPECT_EQ(script->heard, 1.5F);
    // kOnWatched was sent last and reached the callback, although WillAnswerMessage denies it
    // below: receiving a message and answering it are separate questions.
    EXPECT_EQ(script->lastMessage, kOnWatched.GetID());

    // Comes from Part's handler, as the script's own callback says yes to kOnOpened alone.
    EXPECT_TRUE(handler.WillAnswerMessage(script, kOnHit));
    EXPECT_TRUE(handler.WillAnswerMessage(script, kOnOpened));
    EXPECT_FALSE(handler.WillAnswerMessage(script, kOnWatched));
    EXPECT_FALSE(handler.WillAnswerMessage(part, kOnOpened));
}

TEST_F(MessageHandlerTest, MessagesInTheMaskComeFirst)
{
    const int32_t count = handler.GetImplementedMaskMessageCount();
    // "OnAWatched" sorts before "OnAnimatorIK", since capital letters come before small ones.
    EXPECT_EQ(kOnWatched.GetID(), 0);
    EXPECT_EQ(kOnAnimatorIK.GetID(), 1);
    // Messages outside the mask start at this count, so an ID below it belongs to the mask.
    EXPECT_GE(kOnHit.GetID(), count);
    EXPECT_GT(kOnOpened.GetID(), kOnMoved.GetID());
    EXPECT_EQ(&handler.GetMessageByID(kOnMoved.GetID()), &kOnMoved);
}

TEST_F(MessageHandlerTest, ConflictsAreReported)
{
    CapturedLog log;
    {
        // Lives only in this block, so the Initialize after it no longer meets the conflict.
        MessageIdentifier again("OnMoved", kMessageToScripts, "int");
        handler.Initialize();
        EXPECT_EQ(log.TakeText(),
                  "There are conflicting definitions of the message: OnMoved. The parameter of one message "
                  "has to be the same across all definitions of that message.\n"
                  "There are conflicting options of the message: OnMoved\n");
        // Sharing a name doesn't make two definitions share an ID.
        EXPECT_NE(again.GetID(), kOnMoved.GetID());
    }
    handler.Initialize();
    // OnOpened takes an int where the message carries a float. Such a handler is reported and not
    // used, so Door doesn't support the message in the end.
    handler.Register<Door, &Door::OnOpened>(kOnHit);
    handler.ResolveCallbacks();
    EXPECT_EQ(log.GetText(),
              core::Format("The message: OnHit in the class with type index: %u uses a parameter type that "
                           "is different from the message's parameter type: int != float.\n",
                           Door::GetClassType().runtimeTypeIndex)
                  .c_str());
    EXPECT_FALSE(handler.SupportsMessage(Door::GetClassType().runtimeTypeIndex, kOnHit));
}
