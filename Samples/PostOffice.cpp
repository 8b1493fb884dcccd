// The server of what comes by post in the sample game. It tells its address and that of a stranger, whom nobody has to
// trust, and serves until it is ended. The game trusts the authority whose certificate is "authority.pem" in the
// folder.

#include "GameData/AssetBundle.h"
#include "GameData/Mesh.h"
#include "Tests/Support/Picture.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/WebServer/Certificates.h"
#include "Tests/Support/WebServer/WebServer.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <numbers>
#include <unistd.h>

using namespace GameData;

/// The moon over the sea, and a lighthouse.
static Picture Paint()
{
    constexpr int kWidth = 192, kHeight = 128, kHorizon = 84;
    Picture picture{.width = kWidth, .height = kHeight, .rows = {}};
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
        {
            const bool isSea = y > kHorizon;
            const float height = float(std::abs(kHorizon - y)) / kHorizon;
            std::array<float, 3> color = {0.25F - height * 0.2F, 0.3F - height * 0.2F, 0.5F - height * 0.25F};
            const float toMoon = std::hypot(float(x - 130), float(y - 34));
            float light = toMoon < 13 ? 1 : 0.5F * std::exp((13 - toMoon) / 18);
            if (isSea) // its way on the waves
                light = std::abs(x - 130) < 5 + (y - kHorizon) / 2 + x * 7 % 5 && y * y % 7 < 3 ? 0.6F : 0;
            const bool isTower = std::abs(x - 45) < 5 + y / 18 && y > 38 && y < kHorizon + 8;
            if (isTower)
                color = y / 9 % 2 == 0 ? std::array{0.6F, 0.16F, 0.14F} : std::array{0.7F, 0.68F, 0.66F};
            else if (std::hypot(float(x - 45), float(y - 92) * 2.2F) < 36) // its rock
                color = {0.1F, 0.09F, 0.12F};
            else if (x > 45 && !isSea && std::abs(y - 34) < (x - 45) / 9)
                light = std::max(light, 0.35F - float(x - 45) / 300);
            if (std::hypot(float(x - 45), float(y - 34)) < 5)
                light = 1;
            for (size_t i = 0; i < 3; ++i)
                picture.rows.push_back(uint8_t(
                    255 * std::min(1.0F, color[i] + (isTower ? 0 : light) * std::array{1.0F, 0.92F, 0.65F}[i])));
            picture.rows.push_back(255);
        }
    return picture;
}

static TestSamples PlayTune()
{
    constexpr double kNotes[] = {784, 659, 784, 1047, 988, 784, 880, 784};
    constexpr double kSecondsPerNote = 0.25;
    TestSamples tune{.frequency = 24000};
    for (const double note : kNotes)
        for (int i = 0; i < int(kSecondsPerNote * tune.frequency); ++i)
        {
            const double time = double(i) / tune.frequency;
            tune.samples.push_back(float(0.3 * std::exp(-9 * time) * std::sin(2 * std::numbers::pi * note * time)));
        }
    return tune;
}

/// Eight pyramids on the sides of an octahedron.
static MeshDescription MakeStar()
{
    using Float3 = std::array<float, 3>;
    const auto subtract = [](const Float3& a, const Float3& b) {
        return Float3{a[0] - b[0], a[1] - b[1], a[2] - b[2]};
    };
    MeshDescription star{.name = "star", .vertices = {}, .subMeshes = {{}}};
    const auto addSide = [&](const Float3& a, const Float3& b, const Float3& c)
    {
        const auto [x, y, z] = subtract(b, a);
        const auto [u, v, w] = subtract(c, a);
        const Float3 normal = {y * w - z * v, z * u - x * w, x * v - y * u};
        const float length = std::hypot(normal[0], normal[1], normal[2]);
        for (const Float3& corner : {a, b, c})
        {
            star.subMeshes[0].push_back(uint16_t(star.vertices.size()));
            star.vertices.push_back({corner, {normal[0] / length, normal[1] / length, normal[2] / length}, {}});
        }
    };
    constexpr float kWaist = 0.45F, kPoint = 0.6F;
    for (int i = 0; i < 8; ++i)
    {
        const float x = i & 1 ? 1 : -1, y = i & 2 ? 1 : -1, z = i & 4 ? 1 : -1;
        Float3 corners[] = {{x * kWaist, 0, 0}, {0, y * kWaist, 0}, {0, 0, z * kWaist}};
        if (x * y * z < 0) // they go round the other way
            std::swap(corners[0], corners[1]);
        for (size_t j = 0; j < 3; ++j)
            addSide(corners[j], corners[(j + 1) % 3], {x * kPoint, y * kPoint, z * kPoint});
    }
    return star;
}

int main(int argumentCount, char** arguments)
{
    if (argumentCount != 2)
    {
        fprintf(stderr, "usage: PostOffice <folder>\n");
        return 2;
    }
    const std::filesystem::path folder = arguments[1];
    std::ofstream(folder / "authority.pem") << kAuthorityCertificate;
    Paint().Save(folder / "painting.png");
    std::ifstream painting(folder / "painting.png", std::ios::binary);
    AssetBundle parcel("parcel");
    parcel.AddAsset("assets/star.asset", parcel.assets.Add(Mesh(MakeStar())));
    const std::map<std::string, WebServer::Answer> parcels = {
        {"/picture", {.status = 302, .headers = {{"Location", "/the-coast"}}}},
        {"/the-coast", {.body = {std::istreambuf_iterator<char>(painting), {}}}},
        {"/tune.wav", {.body = WriteWAV(PlayTune())}},
        {"/parcel", {.body = parcel.ToArchive().Bytes()}},
    };

    const WebServer office(
        [&](const WebServer::Request& request)
        {
            const auto found = parcels.find(request.path);
            return found == parcels.end() ? WebServer::Answer{.status = 404} : found->second;
        },
        kLocalhostCertificate, kLocalhostKey);
    const WebServer stranger([](const WebServer::Request&)
                             { return WebServer::Answer{.body = "Think of the lamp oil!"}; },
                             kStrangerCertificate, kStrangerKey);
    printf("%s %s\n", office.GetURL("").c_str(), stranger.GetURL("/letter").c_str());
    fflush(stdout);
    pause();
}
