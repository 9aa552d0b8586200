/* Classes of ASCII characters, whatever the locale: 1 for a member, else 0. */
#ifndef VYR_CHARACTER_H
#define VYR_CHARACTER_H
#ifdef __cplusplus
extern "C" {
#endif

int VYR_IsAlpha(int character);
int VYR_IsAlnum(int character);
int VYR_IsDigit(int character);
int VYR_IsHexDigit(int character);
int VYR_IsPunct(int character);
int VYR_IsSpace(int character);
int VYR_IsUpper(int character);
int VYR_IsLower(int character);
int VYR_IsPrint(int character);
int VYR_IsGraph(int character);
int VYR_IsControl(int character);
int VYR_IsBlank(int character);

/* The letter in the other case; everything else stays as it is. */
int VYR_ToUpper(int character);
int VYR_ToLower(int character);

#ifdef __cplusplus
}
#endif
#endif
