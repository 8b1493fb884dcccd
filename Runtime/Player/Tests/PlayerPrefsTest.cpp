/*
 * Stores preferences of three kinds and checks that a value comes back for its own kind, with the
 * caller's fallback otherwise.
 */
#include "Runtime/Player/PlayerPrefs.h"

#include "Host/Preferences.h"

#include <gtest/gtest.h>

TEST(PlayerPrefs, KeepTheKindOfEachValue)
{
    PlayerPrefs::SetInt("test int@", -1);
    PlayerPrefs::SetFloat("test float", 0.1F);
    PlayerPrefs::SetString("test text", "\xC3\xA4");
    // The @ is treated like an underscore, so both spellings reach one value.
    EXPECT_EQ(PlayerPrefs::GetInt("test int_", 5), -1);
    EXPECT_EQ(PlayerPrefs::GetFloat("test int@", 5), 5);
    EXPECT_EQ(PlayerPrefs::GetFloat("test float", 5), 0.1F);
    EXPECT_EQ(PlayerPrefs::GetInt("test float", 5), 5);
    EXPECT_EQ(PlayerPrefs::GetString("test text", "none"), "\xC3\xA4");
    EXPECT_EQ(PlayerPrefs::GetString("test int@", "none"), "none");

    // C3 alone begins a two-byte character and lacks the second byte. The earlier text is gone as
    // well.
    PlayerPrefs::SetString("test text", "\xC3");
    EXPECT_FALSE(PlayerPrefs::HasKey("test text")) << "no UTF-8";

    Host::Preferences::GetStandard().RegisterDefaults({{"test default", int64_t(7)}});
    PlayerPrefs::SetInt("test default", 8);
    PlayerPrefs::DeleteAll();
    EXPECT_FALSE(PlayerPrefs::HasKey("test float"));
    // DeleteAll drops the 8 that was set, and the registered default of 7 shows again.
    EXPECT_EQ(PlayerPrefs::GetInt("test default", 0), 7);
}
