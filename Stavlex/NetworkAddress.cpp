/*
 * Converts between an address record and its text, with inet_pton one way and sprintf the other.
 * The encoder clears the record before it parses, so text that it rejects leaves no address
 * behind. IPv6 is first written with all its groups and then shortened in place, which relies on
 * the groups having no leading zeros.
 */
#include "Stavlex/NetworkAddress.h"

#include <arpa/inet.h>
#include <cstdio>
#include <cstring>

/// Puts "::" in place of the longest run of zero groups. Counted in characters, with the colons around it.
static void ShortenIPv6Text(char* text)
{
    char* longest = text;
    size_t longestLength = 0;
    for (char* position = text; *position; ++position)
    {
        // A run can start only at a colon or at the very beginning, so the 0 in "10:0:0" is not
        // taken for a group.
        const size_t length = position == text || *position == ':' ? strspn(position, ":0") : 0;
        if (length > longestLength)
            longest = position, longestLength = length;
    }
    // One zero group spans three characters at most, as in ":0:", and stays; two span at least
    // four. "1:0:0:0:0:0:0:1" has a run of 13 and becomes "1::1".
    if (longestLength < 4)
        return;
    memmove(longest + 2, longest + longestLength, strlen(longest + longestLength) + 1);
    memcpy(longest, "::", 2);
}

static void FormatIPv6(const uint8_t (&bytes)[16], char (&text)[100])
{
    static constexpr uint8_t kIPv4Mapped[12] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};
    const bool isIPv4 = memcmp(bytes, kIPv4Mapped, sizeof(kIPv4Mapped)) == 0;
    int length = 0;
    for (int i = 0; i < (isIPv4 ? 12 : 16); i += 2)
        length += sprintf(text + length, "%s%x", i ? ":" : "", bytes[i] << 8 | bytes[i + 1]);
    if (isIPv4)
        sprintf(text + length, ":%d.%d.%d.%d", bytes[12], bytes[13], bytes[14], bytes[15]);
    ShortenIPv6Text(text);
}

void Stavlex_NetworkAddress_Encode(Stavlex_NetworkAddress* address, uint32_t family, const char* ipText, uint16_t port,
                                   Stavlex_ErrorState* error)
{
    if (!address)
        error->RaiseInvalidArgument();
    if (*error)
        return;
    *address = {};
    const bool isIPv6 = family == kStavlex_NetworkFamily_IPv6;
    uint8_t bytes[16] = {};
    if (!ipText || (!isIPv6 && family != kStavlex_NetworkFamily_IPv4) ||
        inet_pton(isIPv6 ? AF_INET6 : AF_INET, ipText, bytes) != 1)
        return error->RaiseInvalidArgument();

    // inet_pton fills four bytes for IPv4, so the other twelve stay 0.
    memcpy(address->address, bytes, sizeof(bytes));
    address->port[0] = port >> 8;
    address->port[1] = port & 0xFF;
    address->family = family;
}

void Stavlex_NetworkAddress_Decode(const Stavlex_NetworkAddress* address, uint32_t* family, char* ipText,
                                   uint32_t ipTextSize, uint16_t* port, Stavlex_ErrorState* error)
{
    if (!address)
        error->RaiseInvalidArgument();
    if (*error)
        return;

    if (ipText && ipTextSize > 0)
    {
        const uint8_t(&bytes)[16] = address->address;
        char text[100] = "";
        if (address->family == kStavlex_NetworkFamily_IPv4)
            sprintf(text, "%d.%d.%d.%d", bytes[0], bytes[1], bytes[2], bytes[3]);
        else if (address->family == kStavlex_NetworkFamily_IPv6)
            FormatIPv6(bytes, text);
        else
            error->RaiseInvalidArgument();

        if (strlen(text) >= ipTextSize)
            error->Raise(Stavlex_ErrorCode::InvalidBufferSize);
        else if (!*error)
            strcpy(ipText, text);
    }
    if (port)
        *port = address->port[0] << 8 | address->port[1];
    if (family)
        *family = address->family;
}
