#pragma once

/// Light from all directions, in nine coefficients for each of red, green and blue.
// Provisional: the value alone. Its arithmetic and its form for shaders are missing.
struct SphericalHarmonicsL2
{
    static const char* GetTypeString() { return "SphericalHarmonicsL2"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        static constexpr const char* kNames[] = {"sh[ 0]", "sh[ 1]", "sh[ 2]", "sh[ 3]", "sh[ 4]", "sh[ 5]", "sh[ 6]",
                                                 "sh[ 7]", "sh[ 8]", "sh[ 9]", "sh[10]", "sh[11]", "sh[12]", "sh[13]",
                                                 "sh[14]", "sh[15]", "sh[16]", "sh[17]", "sh[18]", "sh[19]", "sh[20]",
                                                 "sh[21]", "sh[22]", "sh[23]", "sh[24]", "sh[25]", "sh[26]"};
        for (int i = 0; i < 27; ++i)
            transfer.Transfer(sh[i], kNames[i]);
    }

    float sh[27] = {}; // all of red, then green, then blue
};
