// The published decoder, which comes as source.
#include <lzma/LzmaDec.c>
