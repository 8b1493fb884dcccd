/*
 * Compares the instance writers with plain models of what they should write. In the randomised
 * tests, MakeLayout invents a layout, the test fills property sheets and other sources, and Check
 * runs one writer into two byte blocks, then asks a model lambda for the numbers of each entry and
 * instance. MakeLayout has to come before Check, because the two share the layout and the strides.
 * Models look values up one at a time through Find and GetMatrix. The last test uses a fixed
 * layout instead and compares the whole log.
 */
#include "Runtime/Graphics/Instancing/InstanceWriters.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Graphics/InstanceProbeRecord.h"
#include "Runtime/Math/HalfFloat.h"
#include "Runtime/Sprites/Rendering/SpriteDraw.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>

#include <bit>
#include <cstring>
#include <deque>
#include <optional>
#include <random>

namespace
{
using Layout = InstancedAttributeLayout;

/// The numbers of one instance's value, as the place where they come from has them.
struct Numbers
{
    // Leaves the zeros of the member initialisers, which is how a model says that zeros are
    // written.
    Numbers() = default;
    // Copies 16 words whatever the property is, so data must point at a whole matrix or at least
    // 64 readable bytes.
    Numbers(const void* data, bool inIsInteger = false) : isInteger(inIsInteger) { memcpy(bits, data, 64); }
    // Takes at most 32 floats; components beyond the list stay zero.
    Numbers(std::initializer_list<float> values) { memcpy(bits, values.begin(), values.size() * sizeof(float)); }

    // Raw words, so that a mask or an integer survives unchanged; isInteger says how to read them.
    uint32_t bits[32] = {};
    bool isInteger = false;
};
/// Nothing for what can't be written.
using Model = std::function<std::optional<Numbers>(const Layout::Entry& entry, uint32_t instance)>;
using Fill = std::function<void(uint8_t* const* blocks, uint32_t first, uint32_t count)>;

// State for one test. GoogleTest makes a new fixture for each test, so the random sequence starts
// afresh in each of them.
struct InstanceWritersTest : testing::Test
{
    InstanceWritersTest() { InitializeCleanupRecord::InitializeAll(); }

    int Random(int least, int most) { return std::uniform_int_distribution(least, most)(random); }
    // Gives multiples of 1/64 from -62.5 to 62.5, which a float holds exactly. A half has 11
    // significant bits, so 3999/64 gets rounded there.
    float RandomFloat() { return float(Random(-4000, 4000)) / 64; }
    Vector4f RandomVector() { return {RandomFloat(), RandomFloat(), RandomFloat(), RandomFloat()}; }
    Matrix4x4f RandomMatrix()
    {
        Matrix4x4f matrix = Matrix4x4f::identity;
        // Twelve numbers fill the first three values of Get's first index: i = 7 goes to (1, 3).
        // The fourth keeps what identity has, so the matrix stays affine, as Invert3DAffine needs.
        for (int i = 0; i < 12; ++i)
            matrix.Get(i / 4, i % 4) = RandomFloat();
        if (Random(0, 5) == 0)
            matrix.SetScale(Vector3f::kZero); // without an inverse
        return matrix;
    }

    /// Ordinary properties, and runs of the engine's own, some of which are whole groups.
    void MakeLayout(bool withHalfMatrices)
    {
        // The layout is a member that lives through all rounds, so the entries of the round before
        // must go first.
        layout.Clear();
        struct Member
        {
            const char* name;
            uint32_t type;
            uint8_t rows, columns;
        };
        constexpr uint32_t kTypes[] = {0, 1, 3}; // float, integer, half
        std::vector<Member> members[2];
        for (auto& stream : members)
        {
            // Both streams use the same names, but draw type and width separately, so _A may be an
            // integer in one stream and three halves in the other.
            for (const char* name : {"_A", "_B", "_C"})
                stream.push_back({name, kTypes[Random(0, 2)], 1, uint8_t(Random(1, 4))});
            // The index is 0 or 2, so the matrix is float or half but not integer.
            stream.push_back({"_Matrix", kTypes[Random(0, 1) * 2], 4, 4});
            // Since last is drawn from first upwards, the run has at least one property and its
            // indices have no gaps. That is what lets neighbours form a group.
            const int first = Random(0, kBuiltinInstancedPropertyCount - 1);
            const int last = Random(first, kBuiltinInstancedPropertyCount - 1);
            const bool isHalf = Random(0, 2) == 0;
            for (int i = first; i <= last; ++i)
            {
                // The low byte of kind serves as the number of components: 16 means a 4x4 matrix,
                // and anything else becomes the column count of a single row.
                const BuiltinInstancedProperty& property = GetBuiltinInstancedProperty(uint32_t(i));
                const bool isMatrix = (property.kind & 0xFF) == 16;
                // One draw decides for the whole run. With withHalfMatrices false, a half run
                // still keeps its matrices as floats, so a single run can mix both formats.
                const uint32_t type = isHalf && (!isMatrix || withHalfMatrices) ? 3 : 0;
                stream.push_back({property.arrayName.GetName(), type, uint8_t(isMatrix ? 4 : 1),
                                  uint8_t(isMatrix ? 4 : property.kind & 0xFF)});
            }
        }
        for (uint8_t stream = 0; stream < 2; ++stream)
        {
            // Bytes of one member: a float row of three takes 12, a half matrix 32.
            const auto getSize = [](const Member& member)
            { return uint16_t(member.rows * member.columns * (member.type == 3 ? 2 : 4)); };
            // The stride starts at 4, so four bytes at the end of an instance belong to no member.
            // Members of 12 and 4 bytes, for example, would give a stride of 20.
            stride[stream] = 4;
            for (const Member& member : members[stream])
                stride[stream] += getSize(member);
            uint16_t offset = 0;
            for (const Member& member : members[stream])
            {
                // Add wants the final stride, hence the separate loop before this one. Halves can
                // leave the next offset at a multiple of 2 only, since nothing is padded.
                layout.Add(FastPropertyName(member.name), stream, member.type, member.rows, member.columns,
                           stride[stream], offset);
                offset += getSize(member);
            }
        }
        // Has to follow the last Add, as groups are found among entries that already lie side by
        // side.
        layout.MarkContiguousGroups();
    }

    /// Writes some instances, and looks at every one of their numbers.
    void Check(const Fill& fill, const Model& model)
    {
        // Fills the blocks beforehand, so that a place the writer skipped can be told from one
        // where it wrote zero.
        constexpr uint8_t kUntouched = 0xCD;
        // The highest instance is 20 + 20 - 1 = 39, so sources with 40 instances suffice. A count
        // of 0 is possible and must do no harm.
        const uint32_t first = uint32_t(Random(0, 20)), count = uint32_t(Random(0, 20));
        std::vector<uint8_t> buffers[2];
        uint8_t* blocks[2];
        for (int i = 0; i < 2; ++i)
        {
            // The additional byte keeps the vector from being empty when count is 0, so that
            // data() still points at storage.
            buffers[i].resize(size_t(stride[i]) * count + 1, kUntouched);
            blocks[i] = buffers[i].data();
        }
        fill(blocks, first, count);
        for (const Layout::Entry& entry : layout.GetEntries())
            for (uint32_t i = 0; i < count; ++i)
            {
                const std::optional<Numbers> numbers = model(entry, first + i);
                // The block begins with instance first, so the place uses i while the model gets
                // first + i. Here entry.size is the distance between instances, not the size of
                // the value.
                const uint8_t* place = blocks[entry.stream] + entry.offset + i * entry.size;
                for (uint32_t component = 0; component < entry.dimension; ++component)
                {
                    // The type of expected sets the width of the component: two bytes for a half,
                    // four for the others. The value is copied out with memcpy because it may be
                    // unaligned.
                    const auto expect = [&](auto expected)
                    {
                        decltype(expected) found;
                        memcpy(&found, place + component * sizeof(found), sizeof(found));
                        if (!numbers)
                            memset(&expected, kUntouched, sizeof(expected));
                        // A failed ASSERT leaves just this lambda, so the loops go on; the tests
                        // look at HasFatalFailure afterwards to stop.
                        ASSERT_EQ(found, expected) << entry.name.GetName() << " " << component << " of " << first + i;
                    };
                    const uint32_t bits = numbers ? numbers->bits[component] : 0;
                    const bool isInteger = numbers && numbers->isInteger;
                    // An integer is converted by value, anything else is reinterpreted: integer 7
                    // gives 7.0F.
                    const float value = isInteger ? float(int32_t(bits)) : std::bit_cast<float>(bits);
                    // An integer place takes integers as they are and cuts floats towards zero, so
                    // 62.5 becomes 62. A float place is compared by its bits, which tells -0 from
                    // 0 and keeps a mask stored in a float exact.
                    if (entry.GetFormat() == Layout::kInt32)
                        expect(isInteger ? int32_t(bits) : int32_t(value));
                    else if (entry.GetFormat() == Layout::kFloat16)
                        expect(FloatToHalf(value));
                    else
                        expect(isInteger ? std::bit_cast<uint32_t>(value) : bits);
                }
            }
    }

    // Gives the value from the first sheet that has the property, in the order of the list. Within
    // a sheet the entry's own type goes first, then integer for float or float for integer, so a
    // converted value in an earlier sheet beats an exact one in a later sheet. Null sheets are
    // passed over.
    static Numbers Find(const Layout::Entry& entry, std::initializer_list<const ShaderPropertySheet*> sheets,
                        uint32_t element = 0)
    {
        const auto type = ShaderPropertyType(entry.GetPropertyType());
        // Vectors and matrices have no substitute, so their second turn repeats the first lookup.
        for (const ShaderPropertySheet* sheet : sheets)
            for (const ShaderPropertyType each : {type, type == kShaderPropFloat ? kShaderPropInt
                                                        : type == kShaderPropInt ? kShaderPropFloat
                                                                                 : type})
            {
                uint32_t count;
                const auto* data = static_cast<const uint32_t*>(sheet ? sheet->Find(entry.name, each, count) : nullptr);
                // The pointer is tested first because count has no value when the sheet is null.
                // An array that is too short counts as missing, and the search goes on.
                if (!data || element >= count)
                    continue;
                // Words per element, indexed by property type: element 2 of a vector array starts
                // at word 8.
                constexpr uint32_t kWords[] = {1, 1, 4, 16};
                Numbers numbers;
                numbers.isInteger = each == kShaderPropInt;
                memcpy(numbers.bits, data + element * kWords[each], kWords[each] * 4);
                return numbers;
            }
        // Here the empty braces make zeroed Numbers. In the model lambdas they make an empty
        // optional, which means an untouched place.
        return {};
    }

    /// Some of the properties that layouts ask for.
    void FillSheet(ShaderPropertySheet& sheet, uint32_t arraySize = 1)
    {
        const auto isThere = [&] { return Random(0, 1) == 1; };
        for (const char* name : {"_A", "_B", "_C", "quarn_RenderingLayer", "quarn_SHAg", "quarn_SHC",
                                 "quarn_LightmapST", "quarn_ProbesOcclusion", "quarn_LODFade"})
        {
            std::vector<Vector4f> vectors(arraySize);
            for (Vector4f& vector : vectors)
                vector = RandomVector();
            if (isThere())
                sheet.SetArray(FastPropertyName(name), kShaderPropVector, vectors.data(), arraySize);
            // Reads the same memory as plain floats: with two elements, these are x and y of the
            // first vector.
            if (isThere())
                sheet.SetArray(FastPropertyName(name), kShaderPropFloat, vectors.data(), arraySize);
            // One random number is drawn for the whole array, so its elements are equal.
            std::vector<int32_t> integers(arraySize, Random(-1000, 1000));
            if (isThere())
                sheet.SetArray(FastPropertyName(name), kShaderPropInt, integers.data(), arraySize);
        }
        for (const char* name : {"_Matrix", "quarn_ObjectToWorldArray", "quarn_PrevObjectToWorldArray"})
        {
            std::vector<Matrix4x4f> matrices(arraySize);
            for (Matrix4x4f& matrix : matrices)
                matrix = RandomMatrix();
            if (isThere())
                sheet.SetArray(FastPropertyName(name), kShaderPropMatrix, matrices.data(), arraySize);
        }
        // Comes last, so that the hashes cover all that was set above.
        sheet.ComputeHashes();
    }

    static Numbers GetMatrix(const Matrix4x4f& matrix, bool isInverse)
    {
        Matrix4x4f inverse;
        // The result of the inversion isn't looked at: for a scale of zero, what it leaves in
        // inverse is what the writer must produce too.
        Matrix4x4f::Invert3DAffine(matrix, inverse);
        // The address turns into Numbers through the pointer constructor, which copies the matrix
        // before the local inverse goes away.
        return &(isInverse ? inverse : matrix);
    }

    // Counts on the seven light properties having consecutive indices.
    static bool IsLight(uint32_t builtin) { return builtin >= kInstancedSHAr && builtin <= kInstancedSHC; }
    static bool IsMatrix(uint32_t builtin)
    {
        // The test for kNotBuiltin must come first, as that value is no index of a built-in
        // property.
        return builtin != Layout::kNotBuiltin && (GetBuiltinInstancedProperty(builtin).kind & 0xFF) == 16;
    }
    static bool IsInverse(uint32_t builtin)
    {
        return builtin == kInstancedWorldToObject || builtin == kInstancedPrevWorldToObject;
    }

    // The fixed seed lets a failing round come back when the test runs again with the same
    // standard library.
    std::mt19937 random{1};
    Layout layout;
    // Without a value until MakeLayout runs; Check sizes its blocks with it.
    uint16_t stride[2];
    CapturedLog log;
};

constexpr int kRounds = 300;
} // namespace

TEST_F(InstanceWritersTest, RenderNodesHaveTheirOwnProperties)
{
    // Check reaches instance 39 at most, so 40 items cover it.
    constexpr uint32_t kCount = 40, kFrame = 7;
    // Positions within the ten vectors of an instance, as the model reads them: light from 0 to 6,
    // occlusion at 7, lightmaps from 8 on.
    const InstancingLayout::VectorsPerInstance places = {0, 7, 8, 10};
    for (int round = 0; round < kRounds; ++round)
    {
        MakeLayout(false);
        ShaderPropertySheet material(kMemTempAlloc);
        FillSheet(material);
        // Nodes keep pointers to these sheets, and a deque doesn't move its elements when it grows
        // at the end.
        std::deque<ShaderPropertySheet> sheets;
        RenderNodeQueue queue(kMemRenderer);
        RenderNodeMemory memory(queue);
        std::deque<SpriteDraw> sprites(kCount);
        std::vector<RenderItem> items;
        std::vector<Vector4f> vectors;
        const bool areSprites = round % 2 == 1;
        for (uint32_t i = 0; i < kCount; ++i)
        {
            RenderNode& node = queue.AddNode();
            node.worldMatrix = RandomMatrix();
            node.previousWorldMatrix = RandomMatrix();
            // Gives 7 or 8, so about half of the nodes have a previous matrix that belongs to this
            // frame.
            node.previousMatrixFrame = kFrame + uint32_t(Random(0, 1));
            node.worldBounds = AABB(RandomVector().GetXYZ(), RandomVector().GetXYZ());
            node.lodFade = uint16_t(Random(0, 65535));
            node.lodFadeMode = uint8_t(Random(0, 3));
            node.renderingLayerMask = uint32_t(Random(0, 9));
            sprites[i].flipX = Random(0, 1) != 0;
            sprites[i].color = ColorRGBAf(RandomFloat(), 1, 2, 3);
            if (areSprites)
                sprites[i].AttachTo(node);
            // Neighbours often have the same sheet, or one like it.
            if (i == 0 || Random(0, 2) == 0)
                FillSheet(sheets.emplace_back(kMemTempAlloc));
            else if (Random(0, 1) == 0)
            {
                // The reference survives the emplace_back below because the container is a deque.
                // Changing _A alone makes a sheet with the same properties but other values.
                const ShaderPropertySheet& last = sheets.back();
                sheets.emplace_back(kMemTempAlloc).CopyPropertiesFrom(last);
                if (last.FindProperty(FastPropertyName("_A"), kShaderPropVector))
                    sheets.back().SetVector(FastPropertyName("_A"), RandomVector());
                sheets.back().ComputeHashes();
            }
            // About one node in six gets no sheet and shows the material's values.
            if (Random(0, 5) > 0)
                node.SetCustomProperties(&sheets.back(), memory);
            // Item i names some node from 0 to i, so nodes can repeat and come out of order. The
            // vectors below go with the item, not with the node.
            items.push_back({uint32_t(Random(0, int(i))), 0});
            for (uint32_t k = 0; k < places.count; ++k)
                vectors.push_back(RandomVector());
        }
        // Built after the loop, since items and vectors may move their storage while they grow.
        const InstanceList instances = {&queue, items.data(), vectors.data(),
                                        places, kFrame,       uint32_t(Random(0, 0xFFFFF))};
        const auto model = [&](const Layout::Entry& entry, uint32_t instance) -> std::optional<Numbers>
        {
            const RenderNode& node = queue.GetNode(items[instance].node);
            const SpriteDraw& sprite = sprites[items[instance].node];
            const Vector4f* own = &vectors[instance * places.count];
            const uint32_t builtin = entry.builtinIndex;
            const float sign = node.lodFadeMode == 3 ? -1.0F : 1.0F;
            const Vector3f min = node.worldBounds.GetMin(), max = node.worldBounds.GetMax();
            const bool isHalf = entry.GetFormat() == Layout::kFloat16;
            if (builtin == Layout::kNotBuiltin)
                return Find(entry, {node.properties, &material});
            if (IsLight(builtin))
                return Numbers{own[builtin - kInstancedSHAr].x, own[builtin - kInstancedSHAr].y,
                               own[builtin - kInstancedSHAr].z, own[builtin - kInstancedSHAr].w};
            if (IsMatrix(builtin))
            {
                // A previous matrix of another frame is stale, so the current one stands in for
                // it.
                const bool isPrevious = builtin >= kInstancedPrevObjectToWorld && node.previousMatrixFrame == kFrame;
                return GetMatrix(isPrevious ? node.previousWorldMatrix : node.worldMatrix, IsInverse(builtin));
            }
            if (builtin == kInstancedSpriteFlip)
                return areSprites ? Numbers{sprite.flipX ? -1.0F : 1.0F, 1} : Numbers{1, 1};
            if (builtin == kInstancedSpriteColor)
                return areSprites ? Numbers{sprite.color.r, 1, 2, 3} : Numbers{1, 1, 1, 1};
            if (builtin == kInstancedProbesOcclusion)
                return Numbers{own[7].x, own[7].y, own[7].z, own[7].w};
            // From here on halves are expected to stay untouched: the empty optional means that
            // the writer leaves these properties alone. Light, flip, colour and occlusion were
            // answered above and do get written as halves.
            if (isHalf)
                return {};
            // The bits of the mask travel in a float: mask 5 is a tiny number there, not 5.0.
            if (builtin == kInstancedRenderingLayer)
                return Numbers{std::bit_cast<float>(node.renderingLayerMask)};
            // The second number keeps the top four bits of the fade: 0xABCD gives about 0.671 and
            // 0xA000 about 0.625. It multiplies by the reciprocal because a division could round
            // differently, and the bits are compared.
            if (builtin == kInstancedLODFade)
                return Numbers{sign * float(node.lodFade) * (1.0F / 65535),
                               sign * float(node.lodFade & 0xF000) * (1.0F / 65535)};
            if (builtin == kInstancedRendererBoundsMin)
                return Numbers{min.x, min.y, min.z, 0};
            if (builtin == kInstancedRendererBoundsMax)
                return Numbers{max.x, max.y, max.z, 0};
            // Just the lightmap properties are left, so kInstancedLightmapST reads vector 8 and
            // the next index vector 9.
            const Vector4f& lightmap = own[8 + builtin - kInstancedLightmapST];
            return Numbers{lightmap.x, lightmap.y, lightmap.z, lightmap.w};
        };
        Check([&](uint8_t* const* blocks, uint32_t first, uint32_t count)
              { FillInstanceProperties(layout, blocks, first, count, material, instances); },
              model);
        if (HasFatalFailure())
            return;
    }
}

TEST_F(InstanceWritersTest, DrawsOfScriptsHaveArrays)
{
    for (int round = 0; round < kRounds; ++round)
    {
        MakeLayout(false);
        ShaderPropertySheet material(kMemTempAlloc), sheet(kMemTempAlloc);
        FillSheet(material);
        // Arrays of 1 to 40 elements meet instances up to 39, so many rounds run past the end.
        FillSheet(sheet, uint32_t(Random(1, 40)));
        Vector4f light[8];
        for (Vector4f& vector : light)
            vector = RandomVector();
        const bool hasFirst = Random(0, 1), hasSecond = Random(0, 1), hasOcclusion = Random(0, 1);
        const int channel = Random(-1, 3);
        // The first light pointer covers vectors 0 to 2, the second 3 to 6 and the third is the
        // occlusion. Any of them may be null, and then the sheet or the material has to answer.
        const InstanceProbeRecord draw(sheet, hasFirst ? light : nullptr, hasSecond ? light + 3 : nullptr,
                                       hasOcclusion ? light + 7 : nullptr, channel, 5);
        const auto model = [&](const Layout::Entry& entry, uint32_t instance) -> std::optional<Numbers>
        {
            const uint32_t builtin = entry.builtinIndex;
            // The index counts on kInstancedSHAr being 4, so that indices 4 to 10 meet light[0] to
            // light[6].
            if (IsLight(builtin) && (builtin < kInstancedSHBr ? hasFirst : hasSecond))
                return Numbers{light[builtin - 4].x, light[builtin - 4].y, light[builtin - 4].z, light[builtin - 4].w};
            if (builtin == kInstancedProbesOcclusion && hasOcclusion)
                return Numbers{light[7].x, light[7].y, light[7].z, light[7].w};
            if (IsMatrix(builtin))
            {
                // Inverses are worked out from the same array as the matrices themselves.
                const auto matrices = sheet.GetMatrixArray(FastPropertyName(builtin < kInstancedPrevObjectToWorld
                                                                                ? "quarn_ObjectToWorldArray"
                                                                                : "quarn_PrevObjectToWorldArray"));
                // Past the end of the array come zeros, not the identity, and the material isn't
                // asked.
                return instance < matrices.size() ? GetMatrix(matrices[instance], IsInverse(builtin)) : Numbers();
            }
            // An array decides by its kind alone whether the sheet has the property.
            uint32_t count = 0;
            const auto type = ShaderPropertyType(entry.GetPropertyType());
            // The chain stops at the first hit, so count is the length of the array that was
            // found.
            const bool isOwn = sheet.Find(entry.name, type, count) ||
                               (type == kShaderPropFloat && sheet.Find(entry.name, kShaderPropInt, count)) ||
                               (type == kShaderPropInt && sheet.Find(entry.name, kShaderPropFloat, count));
            if (isOwn && instance < count)
            {
                Numbers numbers = Find(entry, {&sheet}, instance);
                const auto occlusion = sheet.GetVectorArray(FastPropertyName("quarn_ProbesOcclusion"));
                // An SHC taken from the sheet gets one occlusion channel as its last component:
                // channel 2 puts z there, and -1 changes nothing. Light given by pointer has
                // returned before this.
                if (builtin == kInstancedSHC && !hasOcclusion && channel >= 0 && instance < occlusion.size())
                    numbers.bits[3] = std::bit_cast<uint32_t>((&occlusion[instance].x)[channel]);
                return numbers;
            }
            uint32_t anyCount;
            const bool isInMaterial = material.Find(entry.name, type, anyCount) ||
                                      (type == kShaderPropFloat && material.Find(entry.name, kShaderPropInt, anyCount));
            if (!isInMaterial && builtin == kInstancedProbesOcclusion)
                return Numbers{1, 1, 1, 1};
            // The default is the layer mask handed to the record, again as bits. In a half so tiny
            // a float becomes 0.
            if (!isInMaterial && builtin == kInstancedRenderingLayer)
                return Numbers{std::bit_cast<float>(5)};
            return Find(entry, {&material});
        };
        Check([&](uint8_t* const* blocks, uint32_t first, uint32_t count)
              { FillInstancePropertiesFromSheetArrays(layout, blocks, first, count, material, draw); },
              model);
        if (HasFatalFailure())
            return;
    }
}

TEST_F(InstanceWritersTest, RunsOfMatricesEndAtTheOrigin)
{
    for (int round = 0; round < kRounds; ++round)
    {
        MakeLayout(false);
        ShaderPropertySheet material(kMemTempAlloc);
        FillSheet(material);
        std::vector<Matrix4x4f> matrices(30);
        for (Matrix4x4f& matrix : matrices)
            matrix = RandomMatrix();
        // Ten matrices in all: instances 0 to 2, 3 to 7, and 8 to 9.
        const InstanceMatrixRun runs[] = {{matrices.data(), 3}, {matrices.data() + 3, 5}, {matrices.data() + 8, 2}};
        InstanceLightProbe probes[2];
        for (InstanceLightProbe& probe : probes)
            for (Vector4f& vector : probe.vectors)
                vector = RandomVector();
        // The previous matrices get the first run alone, and there are two probes for three runs,
        // so each source ends at a different instance.
        const InstanceRunData data = {runs, std::span(runs, 1), probes, 6};
        uint32_t first = 0; // the runs begin with it
        const auto model = [&](const Layout::Entry& entry, uint32_t instance) -> std::optional<Numbers>
        {
            // This writer isn't told a first instance, so the model counts from the start of the
            // block.
            const uint32_t builtin = entry.builtinIndex, i = instance - first;
            if (IsMatrix(builtin))
            {
                // All three runs give 3 + 5 + 2 = 10 current matrices, the single previous run
                // gives 3.
                const uint32_t count = builtin < kInstancedPrevObjectToWorld ? 10 : 3;
                return GetMatrix(i < count ? matrices[i] : Matrix4x4f::identity, IsInverse(builtin));
            }
            if (IsLight(builtin))
            {
                // A probe serves its whole run: instance 4 is in the second run and takes probe 1.
                // From instance 8 on there is no probe, and zeros are expected.
                const Vector4f vector =
                    i < 8 ? probes[i < 3 ? 0 : 1].vectors[builtin - kInstancedSHAr] : Vector4f(0, 0, 0, 0);
                return Numbers{vector.x, vector.y, vector.z, vector.w};
            }
            if (builtin == kInstancedProbesOcclusion)
                return Numbers{1, 1, 1, 1};
            // In a half the mask isn't written, so the place gets the material's value or zeros.
            if (builtin == kInstancedRenderingLayer && entry.GetFormat() == Layout::kFloat32)
                return Numbers{std::bit_cast<float>(6)};
            return Find(entry, {&material});
        };
        Check(
            [&](uint8_t* const* blocks, uint32_t begin, uint32_t count)
            {
                // Check calls this before it asks the model, so first is set in time.
                first = begin;
                FillInstancePropertiesFromRuns(layout, blocks, count, material, data);
            },
            model);
        if (HasFatalFailure())
            return;
    }
}

TEST_F(InstanceWritersTest, OneArrayServesOneProperty)
{
    for (int round = 0; round < kRounds; ++round)
    {
        MakeLayout(false);
        ShaderPropertySheet material(kMemTempAlloc);
        FillSheet(material);
        Vector4f values[25];
        for (Vector4f& value : values)
            value = RandomVector();
        // One of the types 0 to 2, which leaves out matrices.
        const auto type = ShaderPropertyType(Random(0, 2));
        const InstancePropertyArray array = {FastPropertyName("_B"), type, values, 25};
        const auto model = [&](const Layout::Entry& entry, uint32_t instance) -> std::optional<Numbers>
        {
            // Other properties must stay untouched, and so must _B when one side is a vector and
            // the other isn't. Float and integer may stand in for each other.
            if (entry.name != array.name ||
                (entry.GetPropertyType() == kShaderPropVector) != (type == kShaderPropVector))
                return {};
            // Behind the 25 elements the material takes over.
            if (instance >= 25)
                return Find(entry, {&material});
            Numbers numbers;
            numbers.isInteger = type == kShaderPropInt;
            const uint32_t words = type == kShaderPropVector ? 4 : 1;
            // Scalars lie packed in the vectors: instance 7 reads values[1].w. Read as an integer,
            // a float's bits give large numbers, so 1.0F would be 1065353216.
            memcpy(numbers.bits, &values[0].x + instance * words, words * 4);
            return numbers;
        };
        Check([&](uint8_t* const* blocks, uint32_t first, uint32_t count)
              { FillInstancePropertiesFromArray(layout, blocks, first, count, material, array); },
              model);
        if (HasFatalFailure())
            return;
    }
    // Searches instead of comparing, as the message can come from many of the rounds.
    EXPECT_NE(log.TakeText().find("Instancing: Property '_B' type mismatched. Values are undefined.\n"),
              std::string::npos);
}

TEST_F(InstanceWritersTest, SaysWhatItCannotWrite)
{
    const uint16_t size = 256;
    layout.Add(FastPropertyName("_Five"), 0, 0, 1, 5, size, 0);
    layout.Add(FastPropertyName("quarn_LODFadeArray"), 0, 0, 1, 4, size, 32);
    // Its stream has no block below, and the expected log doesn't mention it: entries without a
    // block are passed over silently.
    layout.Add(FastPropertyName("_ElsewhereFive"), 1, 0, 1, 5, size, 0);
    // A half-precision pair of matrices goes as one.
    layout.Add(FastPropertyName("quarn_ObjectToWorldArray"), 0, 3, 4, 4, size, 64);
    // Starts at 64 + 32 = 96, right behind the first half matrix, so the two form a group and the
    // log names just the first.
    layout.Add(FastPropertyName("quarn_WorldToObjectArray"), 0, 3, 4, 4, size, 96);
    layout.MarkContiguousGroups();
    uint8_t block[size] = {};
    uint8_t* const blocks[] = {block, nullptr};
    const ShaderPropertySheet material(kMemTempAlloc);
    RenderNodeQueue queue(kMemRenderer);
    queue.AddNode();
    const RenderItem item = {0, 0};
    FillInstanceProperties(layout, blocks, 0, 1, material, {&queue, &item});
    // The length is given because the block is full of zeros, which would otherwise end the string
    // at once.
    EXPECT_EQ(std::string(reinterpret_cast<char*>(block), size), std::string(size, 0));
    // Compares the whole log, so a further message or another order fails too.
    EXPECT_EQ(log.TakeText(),
              "Instancing: Ignore property '_Five' because the data type is not supported. Values are undefined.\n"
              "Instancing: Unhandled property 'quarn_LODFade'. Values are undefined.\n"
              "Instancing: Unhandled property 'quarn_ObjectToWorldArray'. Values are undefined.\n");
}
