// ReadArgs: takes a line of text apart by a template. Any task.
#include <strings.h>

#include <cstdlib>
#include <cstring>
#include <deque>
#include <memory>
#include <utility>
#include <vector>

#include "platform/dos/dos_p.h"

inline namespace morphos {
using namespace dos;

namespace {
// One part of the template, which fills one of the caller's words.
struct Item {
  std::vector<std::string> names;
  std::string options;
  std::vector<intptr_t> values;
  bool given = false;
  bool Is(char option) const { return options.find(option) != std::string::npos; }
};

// Deques, because adding at the end leaves the earlier elements where they are. In a vector they
// could move, and the pointers already given out would be wrong.
struct Memory {  // what the caller's words point to
  std::deque<std::string> texts;
  std::deque<int32_t> numbers;
  std::deque<std::vector<intptr_t>> lists;
};

// "Name=Alias/A/K,Other/S"
std::vector<Item> ReadTemplate(const std::string &pattern) {
  std::vector<Item> items(1);
  std::string word;
  bool option = false;
  // Stores the word by the separator before it, which option remembers. The example gives the
  // names Name and Alias with options "AK", then Other with "S". Only the first letter of an
  // option counts.
  auto end = [&] {
    if (option)
      items.back().options += toupper(word[0]);
    else
      items.back().names.push_back(word);
    word.clear();
  };
  for (char c : pattern) {
    if (c != ',' && c != '/' && c != '=') {
      word += c;
      continue;
    }
    end();
    option = c == '/';
    if (c == ',') items.emplace_back();
  }
  end();
  return items;
}

struct Line {
  std::string text;
  size_t position = 0;

  bool AtEnd() {
    // Also moves the position past blanks, and the other methods rely on that to begin at a word.
    position = std::min(text.find_first_not_of(" \t\r", position), text.size());
    return position == text.size();
  }
  std::string Rest() {
    AtEnd();
    return text.substr(std::exchange(position, text.size()));
  }
  // A word, or a text in quotes, in which '*' gives the next character another meaning.
  std::string Word(bool stopAtEquals) {
    std::string word;
    if (AtEnd()) return word;
    if (text[position] != '"') {
      size_t end = std::min(text.find_first_of(stopAtEquals ? " \t\r=" : " \t\r", position), text.size());
      word = text.substr(position, end - position);
      position = end;
      return word;
    }
    for (++position; position < text.size() && text[position] != '"'; ++position) {
      char c = text[position];
      if (c == '*' && position + 1 < text.size()) {
        c = text[++position];
        // "*n" is a line break and "*e" the character 27. Others stand for themselves, so "*""
        // puts a quote into the text without ending it.
        c = c == 'n' || c == 'N' ? '\n' : c == 'e' || c == 'E' ? 27 : c;
      }
      word += c;
    }
    // Skips the closing quote, if there is one; without it the text goes to the end of the line.
    position += position < text.size();
    return word;
  }
};

class Reader {
 public:
  Reader(const char *pattern, std::string text, Memory *memory)
      : items_(ReadTemplate(pattern)), line_{text}, memory_(memory) {}

  int32_t Read() {
    // AtEnd leaves the position on the first character of a word, so ReadOne may look at it
    // without a check.
    while (!line_.AtEnd())
      if (int32_t error = ReadOne()) return error;
    for (Item &item : items_)
      if (item.Is('A') && !item.given) return ERROR_REQUIRED_ARG_MISSING;
    return 0;
  }

  // Called only after Read succeeded, so a failure leaves the caller's words as they were. There
  // must be one for each item of the template, and those not given keep their value as the
  // default.
  void Fill(intptr_t *words) {
    for (Item &item : items_) {
      if (item.Is('M') && item.given) {
        // A null ends the list, as the caller gets no count. The copy in memory_ outlives this
        // reader.
        item.values.push_back(0);
        memory_->lists.push_back(item.values);
        *words = intptr_t(memory_->lists.back().data());
      } else if (item.Is('T') && item.given) {
        *words = !*words;
      } else if (item.given) {
        *words = item.values.back();
      }
      ++words;
    }
  }

 private:
  Item *FindKey(const std::string &word) {
    for (Item &item : items_)
      for (auto &name : item.names)
        if (!name.empty() && !strcasecmp(name.c_str(), word.c_str())) return &item;
    return nullptr;
  }

  Item *NextFree() {
    for (Item &item : items_)
      if (!item.Is('K') && !item.Is('S') && !item.Is('T') && (!item.given || item.Is('M'))) return &item;
    return nullptr;
  }

  int32_t ReadOne() {
    size_t start = line_.position;
    // A text in quotes is never taken for a name.
    if (line_.text[start] != '"') {
      if (Item *item = FindKey(line_.Word(true))) {
        if (item->Is('S') || item->Is('T')) return Give(item, 1);
        // Both "Name=x" and "Name x" work, also with blanks around the sign.
        if (!line_.AtEnd() && line_.text[line_.position] == '=') ++line_.position;
        if (line_.AtEnd()) return ERROR_KEY_NEEDS_ARG;
        return Take(item);
      }
      // Reads the word again from its start, as the search for a name stopped at '='. So "a=b"
      // becomes one value if a is no name.
      line_.position = start;
    }
    Item *item = NextFree();
    return item ? Take(item) : ERROR_TOO_MANY_ARGS;
  }

  int32_t Take(Item *item) {
    // F takes the rest of the line as it is, with quotes and blanks.
    std::string value = item->Is('F') ? line_.Rest() : line_.Word(false);
    if (!item->Is('N')) {
      memory_->texts.push_back(value);
      return Give(item, intptr_t(memory_->texts.back().c_str()));
    }
    char *end;
    long number = strtol(value.c_str(), &end, 10);
    // Refuses a value without digits, one with something behind them such as "12x", and one that
    // doesn't fit into 32 bits.
    if (end == value.c_str() || *end || number != int32_t(number)) return ERROR_BAD_NUMBER;
    memory_->numbers.push_back(number);
    return Give(item, intptr_t(&memory_->numbers.back()));
  }

  int32_t Give(Item *item, intptr_t value) {
    item->values.push_back(value);
    item->given = true;
    return 0;
  }

  std::vector<Item> items_;
  Line line_;
  Memory *memory_;
};
}  // namespace

ReadArguments *ReadArgs(const char *pattern, intptr_t *words, ReadArguments *from) {
  if (!from || !from->source) return Fail(ERROR_REQUIRED_ARG_MISSING), nullptr;
  const char *start = from->source + from->position, *end = from->source + from->length;
  const char *newline = static_cast<const char *>(memchr(start, '\n', end - start));
  auto memory = std::make_unique<Memory>();
  Reader reader(pattern, std::string(start, newline ? newline : end), memory.get());
  // Set before reading, so the next call begins at the next line even if this one fails. In "A
  // B\nC" it goes from 0 to 4.
  from->position = newline ? newline + 1 - from->source : from->length;
  if (int32_t error = reader.Read()) return Fail(error), nullptr;
  reader.Fill(words);
  // Until here an error frees the memory by itself. Now it belongs to from, and the texts, numbers
  // and lists in the words last until FreeArgs.
  from->memory = memory.release();
  return from;
}

void FreeArgs(ReadArguments *arguments) {
  if (!arguments) return;
  delete static_cast<Memory *>(arguments->memory);
  // So a second call does nothing. The arguments themselves stay with the caller.
  arguments->memory = nullptr;
}
}  // namespace morphos
