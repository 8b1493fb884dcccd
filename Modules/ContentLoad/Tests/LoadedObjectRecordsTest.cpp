/*
 * Checks which objects RecordLoadedObject takes down, using small classes of its own. The buffer
 * for instances has a fixed size, so that both a wrongly recorded object and an overfull buffer
 * would show in the bytes read back.
 */
#include "Modules/ContentLoad/LoadedObjectRecords.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Player/Loading/AssetTypes.h"
#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>

#include <cstring>

namespace
{
#define TEST_CLASS(Name, Base, id)                                                                                     \
    class Name : public Base                                                                                           \
    {                                                                                                                  \
        DECLARE_NATIVE_CLASS(Name, Base, id)                                                                           \
    public:                                                                                                            \
        using Base::Base;                                                                                              \
    };                                                                                                                 \
    REGISTER_NATIVE_CLASS(Name, "Test")

// StreamedAudioClip is there for inheritance: the type check and the recording have to accept a
// class derived from AudioClip too.
TEST_CLASS(AudioClip, NamedObject, 5001)
TEST_CLASS(StreamedAudioClip, AudioClip, 5002)
TEST_CLASS(Sprite, NamedObject, 5003)
TEST_CLASS(Notebook, NamedObject, 5004)

struct LoadedObjectRecordsTest : testing::Test, ObjectSystem
{
};
} // namespace

TEST_F(LoadedObjectRecordsTest, HoldObjectsWithDataOfTheirOwn)
{
    EXPECT_TRUE(IsEarlyIntegratedAssetType(Sprite::GetClassType()));
    EXPECT_TRUE(IsEarlyIntegratedAssetType(StreamedAudioClip::GetClassType()));
    EXPECT_FALSE(IsEarlyIntegratedAssetType(Notebook::GetClassType()));

    // There is room for one: 4 bytes, and no growth.
    LoadedObjectRecords records = {{16, 16, kMemDefault}, {4, 4, kMemDefault}};
    StreamedAudioClip* clip = MakeObject<StreamedAudioClip>();
    // The order matters: if the sprite or the notebook were recorded, it would take the only
    // place, and the ID read below would not be the clip's. The second clip comes when the buffer
    // is full and must leave it as it is.
    RecordLoadedObject(*MakeObject<Sprite>(), records);
    RecordLoadedObject(*MakeObject<Notebook>(), records);
    RecordLoadedObject(*clip, records);
    RecordLoadedObject(*MakeObject<AudioClip>(), records);

    // Goes in as the number of bytes wanted and comes back as the number there: 16 asked, 4 found.
    size_t size = 16;
    const uint8_t* bytes = records.instances.GetReadPtr(size);
    ASSERT_EQ(size, 4u);
    int32_t recorded;
    memcpy(&recorded, bytes, sizeof(recorded));
    EXPECT_EQ(recorded, clip->GetInstanceID());
    size = 16;
    records.uploads.GetReadPtr(size);
    EXPECT_EQ(size, 0u);
}
