/*
 * Checks how the splash screen's settings are laid out, read and written inside a larger object. A
 * small test class holds them, and a stored object with the matching slice of the default player
 * settings gives the expected layout and bytes. The tests alter the stored fields, read them into
 * the object and compare its getters or the bytes written back.
 */
#include "Runtime/Player/SplashScreenSettings.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Tests/Support/GameData/Managers.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace
{
class Settings : public Object
{
    DECLARE_NATIVE_CLASS(Settings, Object, 5301)
    DECLARE_OBJECT_TRANSFER()
public:
    using Object::Object;
    SplashScreenSettings splashScreen;
};

template <class TransferFunction>
void Settings::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(13);
    // Called directly rather than as a named field, which puts the fields at the level of their
    // owner without a node of their own.
    splashScreen.Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(Settings)
REGISTER_NATIVE_CLASS(Settings, "Test")

struct SplashScreenSettingsTest : testing::Test, ObjectSystem
{
    Settings& settings = *MakeObject<Settings>();
    GameData::StoredObject stored{.classID = 5301, .className = "Settings", .version = 13};

    SplashScreenSettingsTest()
    {
        const std::vector<GameData::Field> all = GameData::DefaultPlayerSettings().fields;
        const auto find = [&](const char* name) {
            return std::find_if(all.begin(), all.end(),
                                [&](const GameData::Field& field) { return field.name == name; });
        };
        // Takes the fields from the first name through the second; the + 1 includes the last one,
        // since a range stops before its end. Both names must exist, in this order.
        stored.fields.assign(find("m_SplashScreenBackgroundColor"), find("m_VirtualRealitySplashScreen") + 1);
        stored.fields.back().aligned = false; // by the player settings
    }
};
} // namespace

TEST_F(SplashScreenSettingsTest, LieInlineInThePlayerSettings)
{
    EXPECT_EQ(DescribeLayout(settings), DescribeLayout(stored));
    EXPECT_EQ(WriteStored(settings), StoredBytes(stored));

    stored["m_SplashScreenOverlayOpacity"] = -0.5F;
    stored["m_QuarnSplashLogo"] = GameData::ObjectRef{0, 12};
    GameData::Field& logo = stored["m_SplashScreenLogos"].Append();
    logo["logo"] = GameData::ObjectRef{0, 14};
    logo["duration"] = 2;
    ReadStored(settings, stored);
    EXPECT_EQ(WriteStored(settings), StoredBytes(stored));
    // The getter limits the value to 0, while the -0.5 itself is kept and written back unchanged.
    EXPECT_EQ(settings.splashScreen.GetOverlayOpacity(), 0);
    EXPECT_EQ(settings.splashScreen.GetLogos()[0].logo.GetInstanceID(), 14);
    settings.splashScreen.Reset();
    EXPECT_EQ(settings.splashScreen.GetSplashLogo(), 12);
    EXPECT_FALSE(settings.splashScreen.IsSplashLogo(nullptr));
}

TEST_F(SplashScreenSettingsTest, TheFormerDefaultColourBecomesThePresentOne)
{
    const ColorRGBAf present = settings.splashScreen.GetBackgroundColor();
    const ColorRGBAf former(34 / 255.0F, 44 / 255.0F, 54 / 255.0F, 1);
    const ColorRGBAf other(34 / 255.0F, 44 / 255.0F, 54 / 255.0F, 0.5F);
    // Version 12 with exactly the former colour is replaced, while version 13 keeps that colour.
    // An alpha of 0.5 instead of 1 is enough to make it another colour, which stays even in
    // version 12.
    const struct
    {
        uint16_t version;
        ColorRGBAf color, expected;
    } cases[] = {{12, former, present}, {13, former, former}, {12, other, other}};
    for (const auto& [version, color, expected] : cases)
    {
        stored.version = version;
        stored["m_SplashScreenBackgroundColor"]["r"] = color.r;
        stored["m_SplashScreenBackgroundColor"]["g"] = color.g;
        stored["m_SplashScreenBackgroundColor"]["b"] = color.b;
        stored["m_SplashScreenBackgroundColor"]["a"] = color.a;
        ReadStoredWithTypeTree(settings, stored);
        EXPECT_EQ(settings.splashScreen.GetBackgroundColor(), expected) << version;
    }
}
