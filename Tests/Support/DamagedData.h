#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

/// Has data read that somebody has damaged. A reader may make of them what it likes, but the process lives on:
///
///     TEST(FontFileTest, SurvivesDamage)
///     {
///         ReadDamaged({WriteFont("Lamp")}, [](std::span<const uint8_t> bytes) { FontFile().Read(bytes); });
///     }
///
/// These are a hundred cases, or `usualCount`, the same ones each time. The environment asks for more: DAMAGES is their
/// number, and another number means other cases. In a build by the preset "fuzz" the engine tells which ways it takes:
/// what leads to new ones is damaged further, and so the search gets deeper the longer it takes.
///
/// The data that ended the process, or failed the test, stay in the build folder, as "Damaged/" and the test's name.
/// The same test reads them first when it starts again.
void ReadDamaged(std::vector<std::string> examples, const std::function<void(std::span<const uint8_t>)>& read,
                 uint32_t usualCount = 100);
