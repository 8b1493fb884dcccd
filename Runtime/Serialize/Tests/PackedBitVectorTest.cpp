/*
 * Packs integers, floats and rotations into a few bits each and checks the stored bytes as well as
 * the values that come back. Write and Read carry a packed vector through the binary transfer, so
 * that unpacking can be tried on a vector that was read rather than packed.
 */
#include "Runtime/Math/PackedBitVector.h"

#include "Runtime/Math/Vector3f.h"
#include "Runtime/Serialize/MemoryCacheReader.h"
#include "Runtime/Serialize/MemoryCacheWriter.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

using Bytes = dynamic_array<uint8_t>;

namespace
{
template <class Vector>
Bytes Write(Vector& vector)
{
    Bytes data;
    MemoryCacheWriter sink(data);
    StreamedBinaryWrite write(0);
    write.GetWriter().InitWrite(sink);
    write.Transfer(vector, "Base");
    write.GetWriter().CompleteWriting();
    return data;
}

template <class Vector>
Vector Read(const Bytes& data)
{
    MemoryCacheReader source(data.data(), data.size());
    StreamedBinaryRead read(0);
    read.GetReader().InitRead(source, 0, data.size());
    Vector vector;
    read.Transfer(vector, "Base");
    read.GetReader().End();
    return vector;
}
} // namespace

TEST(PackedBitVector, IntsTakeWhatTheGreatestNeeds)
{
    const uint16_t values[] = {3, 1, 7, 2};
    PackedIntVector packed;
    packed.PackInts(values, 4);
    // The greatest value, 7, needs 3 bits: 3 | 1 << 3 | 7 << 6 | 2 << 9 is 0x5CB, stored as CB 05.
    // Around it stand the count 4, the size 2, two bytes of padding and the 3 bits.
    EXPECT_EQ(Write(packed), Bytes({4, 0, 0, 0, 2, 0, 0, 0, 0xCB, 0x05, 0, 0, 3, 0, 0, 0}));

    for (const uint32_t limit : {1U, 2U, 300U, 0xFFFFFFFFU})
    {
        SCOPED_TRACE(limit);
        std::mt19937 random(5);
        std::vector<uint32_t> numbers(100), unpacked(100);
        for (uint32_t& number : numbers)
            number = random() % limit;
        packed.PackInts(numbers.data(), 100);
        Read<PackedIntVector>(Write(packed)).UnpackInts(unpacked.data());
        EXPECT_EQ(unpacked, numbers);
    }
}

TEST(PackedBitVector, FloatsKeepToTheirSteps)
{
    PackedFloatVector packed;
    const float values[] = {0, 0.5F, 1};
    packed.PackFloats(values, 1, sizeof(float), 3, 2);
    // Two bits give steps 0 to 3, so 0.5 becomes 2: 0 | 2 << 2 | 3 << 4 = 0x38.
    EXPECT_EQ(Write(packed), Bytes({3, 0, 0, 0, 0, 0, 0x80, 0x3F, 0, 0, 0, 0, 1, 0, 0, 0, 0x38, 0, 0, 0, 2, 0, 0, 0}));

    // The positions of vertices that hold something else, too. The range of 300 adds 9 bits.
    struct Vertex
    {
        Vector3f position;
        float other;
    };
    std::mt19937 random(5);
    // The 7 must survive: unpacking steps over what lies between the positions.
    std::vector<Vertex> vertices(50), unpacked(50, {Vector3f::kZero, 7});
    for (Vertex& vertex : vertices)
        vertex = {Vector3f(random() % 300, random() % 300, random() % 300), 1e9F};
    // Makes the range exactly 0 to 300, as the random numbers end at 299.
    vertices[3].position = Vector3f(0, 300, -0.0F);
    packed.PackFloats(&vertices[0].position.x, 3, sizeof(Vertex), 50, 8, true);
    EXPECT_EQ(packed.GetData().size(), (150 * 17 + 7) / 8);
    packed = Read<PackedFloatVector>(Write(packed));
    packed.UnpackFloats(&unpacked[0].position.x, 3, sizeof(Vertex));
    for (int i = 0; i < 50; ++i)
    {
        EXPECT_LE(Magnitude(unpacked[i].position - vertices[i].position), 300.0F / (1 << 17));
        EXPECT_EQ(unpacked[i].other, 7);
    }
    Vector3f third;
    // Starts at float 6, the x of vertex 2, and reads one vertex.
    packed.UnpackFloats(&third.x, 3, sizeof(third), 6, 1);
    EXPECT_EQ(third, unpacked[2].position);

    const float same[] = {2.5F, 2.5F};
    float out[2];
    // Equal values have no range and need no bits, even though 20 are asked for.
    packed.PackFloats(same, 2, 0, 1, 20);
    EXPECT_TRUE(packed.GetData().empty());
    packed.UnpackFloats(out, 2, 0);
    EXPECT_EQ(out[1], 2.5F);
}

TEST(PackedBitVector, QuaternionsTakeFourBytes)
{
    const Quaternionf minusOne(0, 0, 0, -1);
    PackedQuaternionVector packed;
    packed.PackQuaternions(&minusOne, 1);
    // 3 + 9 + 10 + 10 = 32 bits. 255 and 511 lie in the middle of 9 and 10 bits and stand for the
    // three zeros.
    const uint32_t bits = 7 | 255 << 3 | 511 << 12 | 511U << 22;
    EXPECT_EQ(memcmp(packed.GetData().data(), &bits, 4), 0);

    std::mt19937 random(5);
    std::normal_distribution<float> spread;
    std::vector<Quaternionf> rotations(200), unpacked(200);
    for (Quaternionf& rotation : rotations)
        rotation = Normalize(Quaternionf(spread(random), spread(random), spread(random), spread(random)));
    packed.PackQuaternions(rotations.data(), 200);
    Read<PackedQuaternionVector>(Write(packed)).UnpackQuaternions(unpacked.data());
    for (int i = 0; i < 200; ++i)
        EXPECT_LE(Magnitude(unpacked[i] - rotations[i]), 0.01F);
}

TEST(PackedBitVector, ReadsNothingBehindDamagedData)
{
    // A hundred items of 200 bits, and two bytes for them.
    const Bytes data = {100, 0, 0, 0, 2, 0, 0, 0, 0xFF, 0xFF, 0, 0, 200, 0, 0, 0};
    std::vector<uint32_t> unpacked(100, 1), expected(100);
    // The two bytes fill the low bits of the first number; the rest are expected to be 0, not the
    // 1 they held before.
    expected[0] = 0xFFFF;
    Read<PackedIntVector>(data).UnpackInts(unpacked.data());
    EXPECT_EQ(unpacked, expected);
}
