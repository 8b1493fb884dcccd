#include "Runtime/GameCode/NotificationLinks.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>

namespace
{
struct Dancer : Object
{
    DECLARE_NATIVE_CLASS(Dancer, Object, 5320)
public:
    using Object::Object;

    void OnMusic() { onMusic(); }

    std::function<void()> onMusic;
    NotificationLinkNode link{*this};
    NotificationLinks partners{*this};
};
REGISTER_NATIVE_CLASS(Dancer, "Test")
MessageIdentifier kOnMusic("OnMusic");

struct NotificationLinksTest : testing::Test, ObjectSystem
{
    NotificationLinksTest()
    {
        GetMessageHandler().Initialize();
        GetMessageHandler().Register<Dancer, &Dancer::OnMusic>(kOnMusic);
        GetMessageHandler().ResolveCallbacks();
        for (char name = 'a'; name < 'f'; ++name)
        {
            dancers[name - 'a'] = MakeObject<Dancer>();
            dancers[name - 'a']->onMusic = [this, name] { heard += name; };
        }
    }
    ~NotificationLinksTest() { GetMessageHandler().Cleanup(); }

    std::string Send(NotificationLinks& links)
    {
        links.SendMessage(kOnMusic);
        return std::exchange(heard, "");
    }

    std::string heard;
    Dancer* dancers[5];
};
} // namespace

TEST_F(NotificationLinksTest, ReachThoseThatAreStillLinked)
{
    auto& [a, b, c, d, e] = dancers;
    NotificationLinks band(*a), otherBand(*a);
    b->link.Attach(band);
    band.LinkMutually(c->partners);
    d->link.Attach(band);
    band.LinkMutually(e->partners);
    EXPECT_EQ(Send(band), "edcb");
    EXPECT_EQ(Send(c->partners), "a");

    b->link.Attach(otherBand); // the last takes its place
    EXPECT_EQ(Send(band), "dce");
    EXPECT_EQ(Send(otherBand), "b");
    e->partners.Clear();
    EXPECT_EQ(Send(band), "cd");

    band.Clear();
    EXPECT_EQ(Send(band) + Send(c->partners), "");
    EXPECT_EQ(d->link.Detach(), nullptr);
}

TEST_F(NotificationLinksTest, ReceiversMayLeaveWhileAMessageIsSent)
{
    NotificationLinks band(*dancers[0]);
    for (Dancer* dancer : dancers)
        dancer->link.Attach(band);
    dancers[3]->onMusic = [this]
    {
        heard += 'd';
        for (int leaving : {1, 3})
            dancers[leaving]->link.Detach();
    };
    EXPECT_EQ(Send(band), "edca"); // the last one, too, only once
    EXPECT_EQ(Send(band).size(), 3u);
}

TEST_F(NotificationLinksTest, ReceiversMaySendAMessageThemselves)
{
    auto& [a, b, c, d, e] = dancers;
    NotificationLinks band(*a);
    for (Dancer* dancer : {a, b, c, d})
        dancer->link.Attach(band);
    bool isInner = false;
    c->onMusic = [&]
    {
        heard += 'c';
        if (std::exchange(isInner, true))
            return;
        heard += '(';
        band.SendMessage(kOnMusic);
        heard += ')';
    };
    for (Dancer* leaving : {a, d})
        leaving->onMusic = [&, leaving]
        {
            heard += leaving == a ? 'a' : 'd';
            if (isInner)
                leaving->link.Detach();
        };
    EXPECT_EQ(Send(band), "dc(dcba)b");
}
